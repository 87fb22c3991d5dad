/** What happened on a bad day, with the second at which it did: for the judge, and for whoever reads a failure. */

import { sleep } from '@/util/wait'
import type { ThreadId } from '@/wire/types'
import type { JournalEntry } from '../../cloud/journal'
import type { Cloud } from '../support/journey'
import { isCopyOf } from './judge'

export type Diary = ReturnType<typeof createDiary>

/** A line as the keys were pressed, or as it was spoken. */
export interface TypedLine {
  text: string
  thread: ThreadId
  /** The page that it was typed in. Two pages cannot know of each other's order. */
  page: string
  atMs: number
  /** A call's sentence goes out while it is spoken, and so keeps no order with lines that wait. */
  spoken?: 'held' | 'in a call'
  /** The name of the file whose caption it is. */
  file?: string
  /** Its new words, when they were sent as an edit and did not come back to the composer. */
  edit?: string
  /** It was deleted before it had left, or before anybody knew whether it had arrived. */
  withdrawn?: 'in time' | 'perhaps too late'
  /** The page said "not sent" of it, and rightly. Such a line has left the queue, and goes out later than those behind it. */
  marked?: boolean
}

/** A question's key under a finger, or the answer that reached the service. */
export interface Decision {
  device: string
  question: string
  allow: boolean
}

/** The gravest first. */
export const KINDS = [
  'answered untapped',
  'microphone open',
  'came back',
  'lost',
  'doubled',
  'mixed',
  'played twice',
  'out of order',
  'stuck',
  'unacknowledged',
  'wrong',
] as const

export interface Finding {
  kind: (typeof KINDS)[number]
  says: string
  /** Where in the day to look for the cause. */
  atMs?: number
}

interface Note {
  atMs: number
  words: string
  /** How long the service's journal was by then. */
  journalAt: number
}

const CHATTER = [
  'voice_pcm',
  'dashboard',
  'brain_settings',
  'slash_commands',
  'usage',
  'agent_tool_event',
  'client_presence',
]
const FRAME_MAX_CHARS = 240

export function createDiary({ journal, me }: Cloud) {
  let beganAt = performance.now()
  let numbered = 0
  const notes: Note[] = []
  const lines: TypedLine[] = []
  const findings: Finding[] = []
  /** The ids of voice messages that a page called "not sent", and rightly. */
  const redVoices = new Set<string>()
  const now = () => performance.now() - beganAt
  const note = (words: string) => void notes.push({ atMs: now(), words, journalAt: journal.entries.length })
  const hasArrived = (line: TypedLine) => me.entries.some((entry) => isCopyOf(line, entry))
  const written = ({ atMs, words }: Note) => `${(atMs / 1000).toFixed(1).padStart(6)} s  ${words}`

  return {
    lines,
    findings,
    /** The words of each voice message, by the number of its pitch. */
    voices: Array.of<string>(),
    taps: Array.of<Decision>(),
    done: { edit: 0, recall: 0, stop: 0, withdrawal: 0, callAtReturn: 0, refusal: 0, decision: 0, piece: 0 },
    /** The day's clock starts here. */
    begin(): void {
      beganAt = performance.now()
    },
    now,
    nextNumber: () => ++numbered,
    hasArrived,
    until: (atMs: number) => sleep(Math.max(0, atMs - now())),
    note,
    noteMarked(text: string): void {
      const line = lines.find((one) => one.text === text)
      // A tab that starts from an old copy of the history doubts lines that have long arrived. That excuses nothing.
      if (!line || line.marked || hasArrived(line)) return
      line.marked = true
      note(`${line.page}: "${text}" has the resend mark`)
    },
    noteRedVoice(cmid: string): void {
      if (!me.entries.some((entry) => entry.cmid === cmid)) redVoices.add(cmid)
    },
    /** Their words are known once they have arrived. */
    markRedVoices(): void {
      for (const entry of me.entries.filter(({ cmid = '' }) => redVoices.has(cmid))) {
        for (const line of lines.filter((line) => isCopyOf(line, entry))) line.marked = true
      }
    },
    between: (fromMs: number, toMs: number) => notes.filter(({ atMs }) => atMs >= fromMs && atMs <= toMs).map(written),
    /** Every note, and under it the frames that passed before the next. */
    inFull: () =>
      notes.flatMap((note, at) => [
        written(note),
        ...journal.entries.slice(note.journalAt, notes[at + 1]?.journalAt).flatMap(traffic),
      ]),
  }
}

function traffic(entry: JournalEntry): string[] {
  if (entry.kind === 'connect') return [`\t\t${entry.device} connects`]
  if (entry.kind === 'request' && /^\/(auth|me)\//.test(entry.path))
    return [`\t\t${entry.device} asks for ${entry.path}`]
  if (!('frame' in entry) || CHATTER.includes(String(entry.frame.type))) return []
  return [
    `\t\t${entry.device} ${entry.kind === 'up' ? '↑' : '↓'} ${JSON.stringify(entry.frame).slice(0, FRAME_MAX_CHARS)}`,
  ]
}
