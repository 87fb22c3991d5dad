/** The records of replies in flight. The root owns the one instance; the blocks that fill and read it share it. */

import type { Table } from './table'

export interface OpenTurn {
  /** The `clientMessageId` that this turn answers. */
  replyTo?: string
  /** The history holds its line and an answer, which may be the first of several. */
  answered?: boolean
  startedAt: number
}

export interface ReplyMeta {
  startedAt: number
  /** What the assistant says it is doing, until it speaks. */
  activity: string
  /** It reads. */
  reading: boolean
  /** When the last frame of the reply came. */
  lastAt: number
  /** The turn's first text or sound has arrived. */
  spoke: boolean
  /** Some of it came as a voice. */
  aloud?: boolean
}

export interface ReplyBooks {
  /** Thread → turn → record. A thread is present exactly while it has open turns. */
  replyingByBrain: Table<Table<OpenTurn>>
  replyMeta: Table<ReplyMeta>
  /** Thread → how many of its lines wait behind the running turn. */
  queuedByBrain: Table<number>
  /** Turn → the `clientMessageId` it answers. */
  replyToByTurn: Table<string>
}
