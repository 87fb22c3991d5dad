/** The user's voice messages that are no entries yet. Each stands in its thread's log, through every redraw. */

import { isOpenThread, uplinkBrain } from '@/net/active-brain'
import { newClientMessageId } from '@/net/message-id'
import { outboxAdd, outboxDrop, outboxHas, outboxHold, outboxRelease, outboxTakeFiles } from '@/net/outbox'
import { stamp } from '@/ui/bubble'
import { quoteBlock, takeQuote } from '@/ui/hist-tools'
import { leave, type Place, reside } from '@/ui/log-patch'
import { hasStaged } from '@/ui/staged'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { f32to16, VOICE_RATE_HZ, voiceSecsLikeServer } from '@/util/pcm'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { QuoteRef, ThreadId, Up } from '@/wire/types'
import { addVoiceBubble } from '../playback'
import { beginVoiceRide, type VoiceRide } from '../voice-ride'
import type { SendResult } from './line'

/** All of this is fixed when the words are spoken, and holds for every retry. */
interface Facts {
  cmid: string
  brain: ThreadId
  sentAt: number
  quote?: QuoteRef
  ride?: VoiceRide | null
}

export interface SentVoice {
  at: number
  epoch: number
  result: SendResult
  /** The cloud has answered something that was sent behind it, so the whole message is there. */
  arrived: boolean
  /** Ends the wait for an answer, while there is one. */
  callOff?(): void
}

export interface VoiceMessage extends Facts {
  face: VoiceBubble
  time: HTMLElement
  /** What its bubble plays is what a retry sends. A sentence that is still being spoken has none. */
  sound?: AudioBuffer
  durSec?: number
  attempts: number
  /** It was said in the call that goes on, and is not out yet. False: it has been left to a tap. */
  inCall?: boolean
  /** The latest attempt that went out whole, for as long as nobody has answered it. */
  sent?: SentVoice
  /** Shows the red mark, with the tap that sends it again. */
  turnRed(): void
}

export const messages = new Map<string, VoiceMessage>()
/** Those that wait for their transcript, in the order in which the cloud got them. */
export const pendingUserVoice = new Set<VoiceMessage>()

onWipe('voice uplink', () => messages.forEach(removeVoice))

/** What belongs to words that are spoken now. They take along the files in their thread's tray, or else its quote. */
export function factsOfNow(brain = uplinkBrain()): Facts {
  const sentAt = Date.now()
  const ride = hasStaged(brain) ? beginVoiceRide(brain, sentAt) : null
  const quote = ride || !isOpenThread(brain) ? undefined : takeQuote()
  return { cmid: newClientMessageId(), brain, sentAt, ride, quote }
}

export function drawVoice(facts: Facts, retry: (message: VoiceMessage) => unknown): VoiceMessage {
  const face = addVoiceBubble('me', false, facts.brain)
  const message: VoiceMessage = {
    ...facts,
    face,
    time: stamp('me', facts.sentAt),
    attempts: 0,
    turnRed() {
      holdInOutbox(message)
      message.ride?.settle(false)
      face.setSendState('failed', () => retry(message))
    },
  }
  face.bubble.dataset.mf = facts.cmid
  if (facts.quote) face.bubble.prepend(quoteBlock(facts.quote))
  messages.set(facts.cmid, message)
  standAt(message, { sentAt: facts.sentAt })
  return message
}

export function keepSound(message: VoiceMessage, audio: Float32Array): void {
  message.sound = playable(audio)
  message.durSec = voiceSecsLikeServer(audio.length)
  message.face.setBuffer(message.sound)
}

export function voiceRetrySize(): number {
  return [...messages.values()].filter(({ sound }) => sound).length
}

export function bytesOf({ sound }: VoiceMessage): ArrayBuffer | undefined {
  return sound && f32to16(sound.getChannelData(0))
}

/** From now on it outlives the page. While it is held, it does not leave by itself and keeps nothing waiting. */
export function holdInOutbox(message: VoiceMessage): void {
  const { cmid, brain, quote, ride, sentAt, face } = message
  const bytes = isOurs(message) && !outboxHas(cmid) && bytesOf(message)
  if (!bytes) return
  outboxAdd({ cmid, kind: 'voice', brain, quote, ts: sentAt, pcm: new Int16Array(bytes), h: face })
  void ride?.ready.then(() => outboxTakeFiles(cmid, ride.files))
  outboxHold(cmid)
}

export function startFrameOf({ cmid, brain, quote, ride }: VoiceMessage, clientCreatedAt: number): Up<'audio_start'> {
  return {
    type: FRAME.AUDIO_START,
    clientMessageId: cmid,
    brain,
    kind: 'audio',
    clientCreatedAt,
    quote,
    ...ride?.fields,
  }
}

/** The files that went with it become entries now; the words stay below them. */
export function commitRide(message: VoiceMessage): void {
  const firstTime = message.ride?.committed === false
  message.ride?.settle(true)
  if (firstTime) standAt(message, { sentAt: Date.now() })
}

/** False once it was claimed, dropped, or wiped with its person. */
export function isOurs(message: VoiceMessage): boolean {
  return messages.get(message.cmid) === message
}

/** Whether it still leaves by itself. */
export function isWanted(message: VoiceMessage): boolean {
  return isOurs(message) && message.inCall !== false
}

/** The cloud has it. The bubble stays for whoever makes an entry of it. */
export function settleVoiceSend(message: VoiceMessage): void {
  commitRide(message)
  message.face.setSendState('ok')
  // Left there without its message, the record could never leave, and all that is sent later would wait behind it.
  outboxDrop(message.cmid)
  forget(message)
}

/** Without a word. Files that have not gone with it return to the tray. */
export function removeVoice(message: VoiceMessage): void {
  forget(message)
  leave(message.face.bubble)
  message.ride?.restoreAll()
}

export function standAt({ face, time, brain }: VoiceMessage, place: Place): void {
  for (const el of [face.bubble, time]) reside(el, place, brain)
}

/** It was answered, or nobody waits for that any longer. What waited behind it goes once the caller is through. */
export function endDoubt(message: VoiceMessage): void {
  if (message.sent) queueMicrotask(outboxRelease)
  message.sent?.callOff?.()
  message.sent = undefined
}

function forget(message: VoiceMessage): void {
  endDoubt(message)
  messages.delete(message.cmid)
  pendingUserVoice.delete(message)
  leave(message.time)
}

/** Needs no audio context: a message that is restored at the page's start must not make one. */
function playable(audio: Float32Array): AudioBuffer {
  const buffer = new AudioBuffer({ length: Math.max(1, audio.length), sampleRate: VOICE_RATE_HZ })
  buffer.getChannelData(0).set(audio)
  return buffer
}
