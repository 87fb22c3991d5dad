/** What the cloud makes of a voice message: words, nothing, or an error. */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { outboxTranscribed } from '@/net/outbox'
import { recVoiceDur } from '@/net/voice-meta'
import type { MsgFate } from '@/ui/msg-fate'
import { endThinking } from '@/ui/thinkline'
import type { HistEntry } from '@/util/hist-entry'
import type { Down, ThreadId } from '@/wire/types'
import { nativeCallRunning, setCallThread } from '../call-state'
import { showThreadStatus } from '../head-status'
import { addLive, hist } from '../thread'
import { messages, pendingUserVoice, removeVoice, settleVoiceSend, type VoiceMessage } from './messages'
import { failVoiceSend } from './watch'

/** What was streamed and what was kept differ by a few frames. Beyond this, the cloud has joined several segments. */
const SAME_RECORDING_SEC = 0.5

/** The waiting bubble becomes the entry's. Without an id the transcript is the oldest message's. */
export function onTranscript(frame: Down<'stt'>, MF: Pick<MsgFate, 'track'>): void {
  const { clientMessageId: cmid, text = '', voiceUrl: url, durSec = 0 } = frame
  const [message] = cmid ? [messages.get(cmid)] : pendingUserVoice
  const brain = frame.brain || message?.brain || activeBrain
  const known = cmid && hist.some((entry) => entry.cmid === cmid && entry.kind === 'voice')
  const entry: HistEntry = {
    r: 'me',
    kind: 'voice',
    url,
    text,
    brain,
    cmid,
    ts: message?.sentAt,
    acked: Date.now(),
    quote: message?.quote,
  }
  if (durSec > 0) entry.durSec = durSec
  // Of what the shell's call has heard, the page learns here.
  if (nativeCallRunning) setCallThread(brain)
  if (url && durSec > 0) recVoiceDur(url, durSec)

  const stays = message && !known && durSec - (message.durSec ?? 0) <= SAME_RECORDING_SEC
  if (cmid) outboxTranscribed(cmid)
  if (message) settleVoiceSend(message)
  if (stays) fill(message, entry)
  else if (message) removeVoice(message)
  if (known) return
  const bubble = addLive(entry, stays ? message.face.bubble : undefined)
  if (cmid) MF.track(cmid, bubble, brain, text)
}

/** It held no speech, or became part of another. Only a message that is named goes. */
export function onNoInput({ brain, clientMessageId = '' }: Down<'noinput'>): void {
  const message = messages.get(clientMessageId)
  const thread = brain || message?.brain || activeBrain
  if (message) {
    settleVoiceSend(message)
    removeVoice(message)
  }
  expectNoTurn(thread)
}

export function failPendingVoiceByErrorFrame({ clientMessageId = '' }: Down<'error'>): void {
  const message = messages.get(clientMessageId)
  if (!message || !pendingUserVoice.delete(message)) return
  failVoiceSend(message, 'voice_send_error_frame', { r1: true, r2: true, r3: true })
  expectNoTurn(message.brain)
}

function expectNoTurn(thread: ThreadId): void {
  if (thread === 'assistant') endThinking()
  if (isOpenThread(thread)) showThreadStatus()
}

function fill({ face }: VoiceMessage, entry: HistEntry): void {
  face.setText(entry.text ?? '')
  if (entry.url) face.setUrls([entry.url])
}
