/** What the chat header says of the open thread and how its orb looks, worked out from what is known. */

import type { MessageKey, Wording } from '@/i18n'

export type OrbState = '' | 'listening' | 'reading' | 'thinking' | 'speaking'

/** A text of the catalogue, which is worded when the head is drawn; or an agent's own words. */
export type HeadText = string | Wording

export interface HeadLine {
  text: HeadText
  orb: OrbState
}

export interface HeadFacts {
  /** The user speaks into an open microphone. Nothing is surer. */
  talking: boolean
  /** The running reply sounds, or its words are coming. */
  speaking: boolean
  thinking: boolean
  reading: boolean
  /** What the assistant says that it is doing. */
  doing: HeadText
  /** How the call stands. Outside one there is nothing to say. */
  rest: HeadText
}

const WORDS = {
  listening: 'voicecall.listening',
  thinking: 'voicecall.thinking',
  speaking: 'head.replying',
} satisfies Partial<Record<OrbState, MessageKey>>

export type Phase = keyof typeof WORDS

export function phaseLine(phase: Phase): HeadLine {
  return { text: { key: WORDS[phase] }, orb: phase }
}

export function headSays({ talking, speaking, thinking, reading, doing, rest }: HeadFacts): HeadLine {
  if (talking) return phaseLine('listening')
  const line = speaking ? phaseLine('speaking') : thinking ? phaseLine('thinking') : { text: rest, orb: '' as const }
  return { text: doing || line.text, orb: reading ? 'reading' : line.orb }
}
