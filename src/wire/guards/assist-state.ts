/** What the cloud assistant is doing, for every front end alike. A state rests on a signal that came, or there is none. */

import { frozen } from '../frozen'

export const ASSIST_STATES = frozen(['idle', 'listening', 'reading', 'thinking', 'speaking'])

export type AssistState = (typeof ASSIST_STATES)[number]

/** The only signal that may light each state. The notes are for people. */
export const ASSIST_STATE_SIGNAL: Readonly<Record<AssistState, string>> = frozen({
  idle: 'None of the signals below holds.',
  listening: 'The microphone is active, and the recording is known to belong to this thread.',
  reading: 'A "doing" frame whose `act` is "reading"; never its text.',
  thinking: '"reply_start" with no content yet, or a "thinking" line of the assistant itself within the last 45 s.',
  speaking: 'Content flows: "voice_pcm_begin", "voice_chunk" or "cctext".',
})

/** The values of a "doing" frame's `act`. */
export const DOING_ACTS = frozen(['reading'])

export interface AssistSignals {
  speaking?: boolean
  readingAct?: boolean
  replyStarted?: boolean
  /** Text or sound of this turn has come. */
  hasReplyText?: boolean
  /** The user is speaking to this very thread; false when that is not known. */
  micSpeech?: boolean
}

/** Never "idle": without a signal nothing is shown. */
export function deriveAssistState(signals?: AssistSignals | null): Exclude<AssistState, 'idle'> | undefined {
  if (signals?.speaking) return 'speaking'
  if (signals?.readingAct) return 'reading'
  if (signals?.replyStarted && !signals.hasReplyText) return 'thinking'
  return signals?.micSpeech ? 'listening' : undefined
}

export function isAssistState(state: unknown): state is AssistState {
  return ASSIST_STATES.some((known) => known === state)
}
