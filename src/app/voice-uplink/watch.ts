/** The wait for a sign that a voice message arrived, and the verdict when none comes. */

import { connEpoch, thisConn } from '@/net/conn-epoch'
import { getLastRxAt, getTransportOwner, probeAlive } from '@/net/ws'
import type { HistEntry } from '@/util/hist-entry'
import { landedVoices } from '@/util/landed-voices'
import { asRecord, asText } from '@/util/read'
import { ACK_WINDOW_MS, createSendAckWatch } from '@/util/send-ack-watch'
import { serverSkew } from '@/util/server-clock'
import { after } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { DownFrame } from '@/wire/types'
import { hist } from '../thread'
import { type GapKind, reportVoiceSendGap, type SendResult } from './line'
import {
  commitRide,
  endDoubt,
  messages,
  pendingUserVoice,
  removeVoice,
  settleVoiceSend,
  type VoiceMessage,
} from './messages'

const PROBE_MS = 5000
/** A message sent this long before a new line came up would be in that line's first history. */
const VOICE_OLD_LINE_GRACE_MS = 15_000

export const SAW = createSendAckWatch()
/** Message id → what calls its timer off. The one that began first stands first. */
const timers = new Map<string, () => void>()

onWipe('voice uplink', () => {
  for (const cmid of timers.keys()) stopTimer(cmid)
  SAW.clear()
})

/** All three parts went out. */
export function watchVoice(message: VoiceMessage, result: SendResult): void {
  commitRide(message)
  message.face.setSendState('ok')
  message.sent = { at: Date.now(), epoch: connEpoch, result }
  pendingUserVoice.add(message)
  watchAnew(message)
}

export function clearVoiceAck(message: VoiceMessage): void {
  endDoubt(message)
  stopTimer(message.cmid)
}

/** It stays pending if it was: a late transcript still claims it, and the mark goes. */
export function failVoiceSend(message: VoiceMessage, report?: GapKind, result = message.sent?.result): void {
  clearVoiceAck(message)
  message.turnRed()
  if (report) reportVoiceSendGap(report, message.cmid, Math.max(1, message.attempts), result)
}

/** Any frame that names a message ends the wait for it. */
export function noteVoiceAckFrame(frame: DownFrame): void {
  if (timers.size === 0) return
  const { inputId, clientMessageId, replyTo, where } = asRecord(frame)
  // Should the transcript go to a line that dies, the next history needs the record of the send.
  if (frame.type === FRAME.INPUT_ACK) stopTimer(asText(inputId))
  // Older clouds name nobody in these two, and answer in the order of arrival.
  const meansOldest = frame.type === FRAME.NOINPUT || (frame.type === FRAME.ERROR && where === 'stt')
  const [oldest = ''] = meansOldest ? timers.keys() : []
  const message = messages.get(asText(clientMessageId) || asText(replyTo) || oldest)
  if (message && timers.has(message.cmid)) clearVoiceAck(message)
}

/** A history frame has added to the entries from `before`. A message that is among the new needs its bubble no more. */
export function settleOldLineVoices(before: ReadonlySet<HistEntry>): void {
  if (messages.size === 0) return
  const landed = hist.filter((entry) => !before.has(entry))
  const named = landed.flatMap(({ r, cmid = '' }) => (r === 'me' && messages.get(cmid)) || [])
  const unnamed = sentOnOldLines().map(({ message, at }) => {
    return { message, at: at + serverSkew(), brain: message.brain, durSec: message.durSec ?? 0 }
  })
  for (const message of [...named, ...landedVoices(unnamed, landed).map(({ message }) => message)]) {
    settleVoiceByHist(message)
  }
}

export function settleVoiceByHist(message: VoiceMessage): void {
  clearVoiceAck(message)
  settleVoiceSend(message)
  removeVoice(message)
}

/** After a connection's first full history: what it should hold by now, and does not, was lost. */
export function judgeOldLineVoices(): void {
  for (const { message, at } of sentOnOldLines()) {
    if (thisConn().readyAt - at >= VOICE_OLD_LINE_GRACE_MS) failVoiceSend(message, 'voice_send_no_ack')
  }
}

function sentOnOldLines(): { message: VoiceMessage; at: number }[] {
  return [...pendingUserVoice].flatMap((message) => {
    const { sent } = message
    return sent && sent.epoch < connEpoch ? { message, at: sent.at } : []
  })
}

function watchAnew(message: VoiceMessage): void {
  stopTimer(message.cmid)
  SAW.arm(message.cmid, Date.now())
  armVoiceAckTimer(message, ACK_WINDOW_MS)
}

function armVoiceAckTimer(message: VoiceMessage, ms: number): void {
  const ask = () => {
    const verdict = pendingUserVoice.has(message) ? SAW.verdict(message.cmid, Date.now()) : null
    if (verdict?.kind === 'wait') armVoiceAckTimer(message, verdict.inMs)
    else if (verdict) judgeVoiceNoAck(message)
    else stopTimer(message.cmid)
  }
  timers.set(message.cmid, after(ms, ask))
}

/** Silence convicts only on a line that is known to be alive. Where that is open, another window is watched. */
function judgeVoiceNoAck(message: VoiceMessage): void {
  const { sent, cmid } = message
  const timer = timers.get(cmid)
  const decide = (lost: boolean | null) => {
    // The frame that answers a probe may be the acknowledgement itself.
    if (timers.get(cmid) !== timer || !pendingUserVoice.has(message)) return
    if (lost) failVoiceSend(message, 'voice_send_no_ack')
    else watchAnew(message)
  }

  if (!sent || getTransportOwner() !== 'web') decide(true)
  else if (sent.epoch !== connEpoch) decide(thisConn().snapshot)
  else if (getLastRxAt() > sent.at) decide(true)
  else probeAlive(PROBE_MS, (alive) => queueMicrotask(() => decide(alive)))
}

function stopTimer(cmid: string): void {
  timers.get(cmid)?.()
  timers.delete(cmid)
  SAW.settle(cmid)
}
