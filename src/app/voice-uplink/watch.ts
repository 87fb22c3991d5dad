/** The wait for a sign that a voice message arrived, and the verdict when none comes. */

import { connEpoch, thisConn } from '@/net/conn-epoch'
import { outboxSent } from '@/net/outbox'
import { askBehind, getTransportOwner, probeAlive } from '@/net/ws'
import type { HistEntry } from '@/util/hist-entry'
import { landedVoices } from '@/util/landed-voices'
import { asRecord, asText } from '@/util/read'
import { ACK_WINDOW_MS, createSendAckWatch } from '@/util/send-ack-watch'
import { serverSkew } from '@/util/server-clock'
import { after } from '@/util/wait'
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
  type SentVoice,
  settleVoiceSend,
  type VoiceMessage,
} from './messages'

/** A message sent this long before a new line came up would be in that line's first history. */
const VOICE_OLD_LINE_GRACE_MS = 15_000

/** How long the page has listened for an answer to each message. */
export const SAW = createSendAckWatch()

/** All three parts went out. */
export function watchVoice(message: VoiceMessage, result: SendResult): void {
  message.sent?.callOff?.()
  outboxSent(message.cmid)
  const sent: SentVoice = { at: Date.now(), epoch: connEpoch, result, arrived: false }
  message.sent = sent
  commitRide(message)
  message.face.setSendState('ok')
  pendingUserVoice.delete(message)
  pendingUserVoice.add(message)
  listen(message, sent)
  // On a slow line the sound takes its time. Only then does the cloud's begin.
  askBehind(() => {
    sent.arrived = true
    if (sent.callOff) listen(message, sent)
  })
}

/** It stays pending if it was: a late transcript still claims it, and the mark goes. */
export function failVoiceSend(message: VoiceMessage, report?: GapKind, result = message.sent?.result): void {
  endDoubt(message)
  message.turnRed()
  if (report) reportVoiceSendGap(report, message.cmid, Math.max(1, message.attempts), result)
}

/** Any frame that names a message ends the wait for it. A transcript's handler sees to that itself. */
export function noteVoiceAckFrame(frame: DownFrame): void {
  if (frame.type === FRAME.STT || messages.size === 0) return
  const { inputId, clientMessageId, replyTo, where } = asRecord(frame)
  // Should the transcript go to a line that dies, the next history needs the record of the send.
  if (frame.type === FRAME.INPUT_ACK) messages.get(asText(inputId))?.sent?.callOff?.()
  // Older clouds name nobody in these two, and answer in the order of arrival.
  const meansOldest = frame.type === FRAME.NOINPUT || (frame.type === FRAME.ERROR && where === 'stt')
  const id = asText(clientMessageId) || asText(replyTo)
  const message = id || !meansOldest ? messages.get(id) : [...pendingUserVoice].find(({ sent }) => sent?.callOff)
  if (message?.sent?.callOff) endDoubt(message)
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

/** From now on the cloud has a whole window to answer in. */
function listen(message: VoiceMessage, sent: SentVoice): void {
  sent.callOff?.()
  SAW.arm(message.cmid, Date.now())
  waitFor(message, sent, ACK_WINDOW_MS)
}

function waitFor(message: VoiceMessage, sent: SentVoice, ms: number): void {
  const stopTimer = after(ms, () => {
    const verdict = SAW.verdict(message.cmid, Date.now())
    if (verdict?.kind === 'wait') waitFor(message, sent, verdict.inMs)
    else judge(message, sent)
  })
  sent.callOff = () => {
    stopTimer()
    SAW.settle(message.cmid)
    sent.callOff = undefined
  }
}

/** Silence convicts only on a line that still answers. Where that is open, another window is watched. */
function judge(message: VoiceMessage, sent: SentVoice): void {
  const onThisLine = sent.epoch === connEpoch
  const fail = () => sent.callOff && failVoiceSend(message, 'voice_send_no_ack')
  if (getTransportOwner() !== 'web' || (!onThisLine && thisConn().snapshot)) return void fail()
  listen(message, sent)
  if (!onThisLine) return
  if (sent.arrived) askBehind(fail)
  probeAlive()
}
