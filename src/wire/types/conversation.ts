/** The records of a conversation: threads, turns, inputs, and the entries of the history. */

import type * as F from '../fields'
import type * as U from '../fields-uplink'
import type { Listed } from './listed'

/** "assistant", or "agent:" and an agent id; on a fleet server a member id. */
export type ThreadId = string

/** A number, or text for a later segment ("12.1") and for fillers ("flr1"). Compare as text. */
export type TurnId = number | string

/** The user, or the assistant's side. */
export type Speaker = 'me' | 'cc'

export type InputEnvelope = Listed<typeof F.INPUT_ENVELOPE_FIELDS, { kind: 'text' | 'audio' | 'image' | 'file' }>

/** An uploaded file. `path` is what the upload answered, never the file's URL. */
export interface FileRef extends Listed<typeof U.USER_FILE_ITEM_FIELDS> {}

export type UploadFailure = 'fail' | 'auth' | 'unavailable' | 'too_big' | 'timeout'

/** The history entry that an input quotes. */
export interface QuoteRef {
  seq: number
  ts: number
  r: Speaker
  /** At most 300 code points. */
  text: string
  /** At most 40 code points. */
  who?: string
}

export type EntryKind = 'text' | 'voice' | 'image' | 'video' | 'file' | 'compact' | 'compact_fail' | 'notice'

/** A history entry as the server sends it. */
export interface WireEntry {
  /** One rising counter for the whole account. */
  seq: number
  ts: number
  r: Speaker
  /** Absent: the cloud assistant. */
  brain?: ThreadId
  /** Absent: "text". */
  kind?: EntryKind
  text?: string
  /** The `clientMessageId` of the user's input. */
  cmid?: string
  /** The identity of a reply, and the key of its `reply_ack`. */
  rid?: string
  agentKind?: string
  url?: string
  /** The segments of a spoken reply, in play order. */
  urls?: string[]
  name?: string
  mime?: string
  durSec?: number
  quote?: QuoteRef
  thinking?: { text: string; truncated?: boolean }
  work?: WorkSegment
  codeChecks?: CodeChecks
  receipts?: { k: string; t: string; at?: number }[]
  /** Said in the middle of the work; not the final reply. */
  interim?: 1
  /** Written by the server; never a reply. */
  sys?: 1
  proactive?: boolean | number
  /** The outcome tag of a dispatched or background task. */
  pushWhat?: string
  /** When the queued line was taken back. */
  recalled?: number
  /** The entry's own `text` stays as first sent. */
  edited?: { text: string; at: number }
  delivered?: boolean | number
}

export type RemovedEntry = Listed<typeof F.HISTORY_REMOVED_ITEM_FIELDS>

/** The steps that an agent took for one reply, oldest first. */
export interface WorkSegment {
  steps: WorkStep[]
  /** Steps left out between the first and the latest ones, in all and by tool. */
  skipped?: number
  skippedBy?: Record<string, number>
  /** When edits were left out: named files, edits without a name, and lines of the whole stretch. */
  ed?: { f?: number; x?: number; add?: number; del?: number }
}

export interface WorkStep {
  /** The tool, or "say". */
  t: string
  /** Its short argument. */
  a?: string
  at?: number
  add?: number | string
  del?: number | string
  /** The edit was refused or failed. */
  err?: 1
  /** The tool call id of an edit. */
  u?: string
  /** The words of a "say" step. */
  x?: string
}

export interface CodeChecks {
  reports: { report: CodeHealthReport }[]
  truncated?: boolean
}

export interface CodeHealthReport {
  ran: boolean
  scannedFiles?: number
  touchedOnly?: boolean
  limit?: number
  /** Empty: none is over the limit. Absent: the check did not say. */
  oversized?: { path: string; lines: number }[]
  worst?: { path: string; lines: number }
  reasonCode?: string
  reasonArgs?: Record<string, number>
  reason?: string
}
