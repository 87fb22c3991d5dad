/** A voice message in one piece. It is in the outbox from its release on, and so outlives a lost line and a reload. */

import { uplinkBrain } from '@/net/active-brain'
import { connAccepted } from '@/net/conn-epoch'
import { newClientMessageId } from '@/net/message-id'
import {
  leavesByItself,
  type OutboxEntry,
  outboxDrop,
  outboxHas,
  outboxHasWaiting,
  outboxHold,
  outboxRegister,
  outboxUnsent,
} from '@/net/outbox'
import { getBufferedAmount, getReadyState, getTransportOwner, sendBinary, wsSend } from '@/net/ws'
import { pcm16ToF32 } from '@/util/pcm'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { blockIfNoConsent, blockIfNotLoggedIn } from '../account'
import { nativeCallRunning } from '../call-state'
import { blockIfSessionResetPending } from '../text-send'
import { resumeVoiceRide } from '../voice-ride'
import { deps, healTransportForVoice, type SendResult, sayHangUpFirst, voiceChain, voiceChainBusy } from './line'
import {
  bytesOf,
  drawVoice,
  endDoubt,
  factsOfNow,
  holdInOutbox,
  isOurs,
  isWanted,
  keepSound,
  messages,
  pendingUserVoice,
  removeVoice,
  standAt,
  startFrameOf,
  type VoiceMessage,
} from './messages'
import { failVoiceSend, settleVoiceByHist, watchVoice } from './watch'

/**
 * Gives the message's id once it is out, else the empty text; its bubble tells the rest. `brain` is the thread that was
 * open when the words began. What is said in a call leaves by itself only while that lasts.
 */
export async function pushVoiceInput(audio: Float32Array, brain = uplinkBrain(), inCall?: boolean): Promise<string> {
  if (blockIfSessionResetPending(brain)) return ''
  if (getTransportOwner() !== 'web' && nativeCallRunning) {
    sayHangUpFirst()
    return ''
  }
  const message = drawVoice(factsOfNow(brain), retryVoiceSend)
  message.inCall = inCall
  keepSound(message, audio)
  holdInOutbox(message)
  // Its files hold up what is typed behind it, and nobody else.
  await message.ride?.ready
  // So must the words while they wait for the socket.
  if (isWanted(message) && getTransportOwner() === 'web' && !connAccepted()) outboxUnsent(message.cmid)
  return (await voiceChain(() => sendFirstTime(message))) ? message.cmid : ''
}

/** Nobody has sent these words yet. They stand there as what was not sent, and leave at a tap. */
export function keepVoiceInput(audio: Float32Array, brain: ThreadId): void {
  const message = drawVoice({ cmid: newClientMessageId(), brain, sentAt: Date.now() }, retryVoiceSend)
  keepSound(message, audio)
  failVoiceSend(message)
}

/** No sound leaves once its call is over. What was said waits for a tap, unless the user has hung up. */
export function endCallVoices(hungUp: boolean): void {
  for (const message of [...messages.values()].filter(({ inCall }) => inCall)) {
    if (hungUp) {
      outboxDrop(message.cmid)
      removeVoice(message)
    } else leaveToTap(message)
  }
}

/** The tap on the red mark. */
export async function retryVoiceSend(message: VoiceMessage): Promise<unknown> {
  if (blockIfNotLoggedIn() || blockIfNoConsent()) return void failVoiceSend(message)
  message.face.setSendState('sending')
  // Its files may still be on their way.
  await message.ride?.ready
  return voiceChain(async () => {
    const line = isOurs(message) && (await healTransportForVoice())
    if (!isOurs(message)) return
    if (line === 'in_call') sayHangUpFirst()
    if (line === 'in_call' || !deps.mayLeave()) failVoiceSend(message)
    else if (line === 'no_socket' && outboxHas(message.cmid)) parkVoice(message)
    else deliverVoiceInput(message)
  })
}

export function registerVoiceOutbox(): void {
  outboxRegister('voice', {
    send({ cmid }) {
      const message = messages.get(cmid)
      // The chain calls the outbox again when it is free.
      return (
        message !== undefined &&
        !voiceChainBusy(message.sentAt) &&
        getTransportOwner() === 'web' &&
        deliverVoiceInput(message)
      )
    },
    stuck({ cmid }) {
      const message = messages.get(cmid)
      if (!message || pendingUserVoice.has(message)) return false
      failVoiceSend(message)
      return true
    },
    waiting({ cmid }) {
      const message = messages.get(cmid)
      if (message?.sent) message.face.setSendState('waiting')
    },
    inDoubt: ({ cmid }) => messages.get(cmid)?.sent !== undefined,
    delivered({ cmid }, via) {
      const message = messages.get(cmid)
      if (message && (via === 'hist' || via === 'landed')) settleVoiceByHist(message)
    },
    withdrawn(name) {
      const message = messages.get(name)
      if (message) removeVoice(message)
    },
    restore: restoreParkedVoice,
  })
}

async function sendFirstTime(message: VoiceMessage): Promise<boolean> {
  const { cmid, ride } = message
  if (ride?.stale && isWanted(message)) leaveToTap(message)
  const line = isWanted(message) && (await healTransportForVoice())
  if (!line || !isWanted(message)) return false
  message.inCall = undefined
  if (line === 'in_call') {
    sayHangUpFirst()
    failVoiceSend(message)
    return false
  }

  const mustWait = line === 'no_socket' || outboxHasWaiting(message.brain, cmid) || !deps.mayLeave()
  if (mustWait) parkVoice(message)
  return !mustWait && deliverVoiceInput(message)
}

/** One attempt, in one step. */
function deliverVoiceInput(message: VoiceMessage): boolean {
  const { cmid } = message
  const bytes = bytesOf(message)
  message.attempts++
  if (!bytes) {
    failVoiceSend(message, 'voice_send_no_buffer')
    return false
  }

  const result = sendVoiceInput(message, bytes)
  if (result.r3) {
    watchVoice(message, result)
    return true
  }
  pendingUserVoice.delete(message)
  if (outboxHas(cmid) && getReadyState() !== WebSocket.OPEN) parkVoice(message)
  else {
    // The bubble offers the retry, so nothing is resent behind the user's back.
    outboxHold(cmid)
    failVoiceSend(message, 'voice_send_fail', result)
  }
  return false
}

/** An end without its sound would be taken for speech, so each part goes only after the one before it. */
function sendVoiceInput(message: VoiceMessage, bytes: ArrayBuffer): SendResult {
  const bufBefore = getBufferedAmount()
  const r1 = wsSend(startFrameOf(message, Date.now()))
  const r2 = r1 && sendBinary(bytes)
  const r3 = r2 && wsSend({ type: FRAME.AUDIO_END, clientMessageId: message.cmid })
  return { r1, r2, r3, bufBefore, bufAfter: getBufferedAmount(), bytes: bytes.byteLength }
}

function leaveToTap(message: VoiceMessage): void {
  message.inCall = false
  outboxHold(message.cmid)
  failVoiceSend(message)
}

function parkVoice(message: VoiceMessage): void {
  endDoubt(message)
  message.face.setSendState('waiting')
  // Before its files let go of what was typed behind it.
  outboxUnsent(message.cmid)
  message.ride?.settle(false)
}

function restoreParkedVoice(entry: OutboxEntry, pcm: Int16Array): object {
  const { cmid, brain, ts, quote, files = [], tries, stuck, state } = entry
  // The user may long have said it again: it stands where it was spoken, not below the conversation for a day.
  const place = state === 'held' ? { at: ts } : { sentAt: ts }
  const ride = files.length > 0 ? resumeVoiceRide(files, brain, place) : null
  const message = drawVoice({ cmid, brain, sentAt: ts, quote: quote ?? undefined, ride }, retryVoiceSend)
  keepSound(message, pcm16ToF32(pcm))
  message.attempts = tries
  // One that does not leave by itself must not promise to.
  if (stuck || !leavesByItself(entry)) failVoiceSend(message)
  else message.face.setSendState('waiting')
  standAt(message, place)
  return message.face
}
