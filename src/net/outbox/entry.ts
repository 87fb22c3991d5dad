/** An input that the cloud has not confirmed yet, and what each kind of input does for the outbox. */

import type { QuoteRef, ThreadId, Up } from '@/wire/types'
import type { SentFile } from '../upload'

export type InputKind = 'text' | 'voice' | 'file'

/** What survives a reload. */
export interface StoredEntry {
  /** The input's `clientMessageId`. The cloud takes each only once, so a resend is never answered twice. */
  cmid: string
  /** Whose words these are; "" when nobody knew yet. */
  uid: string
  /** A fingerprint of the token at the time, which vouches for an entry without `uid`. */
  tok: string
  kind: InputKind
  brain: ThreadId
  /** The whole frame of a typed line, or of files that have been uploaded. */
  payload: Up<'text'> | Up<'user_file'> | null
  quote: QuoteRef | null
  ts: number
  /** When the user's tap sent it on its way again. */
  again?: number
  /** "held": it failed on an open line, or waited for too long, and only the user's tap sends it again. */
  state: 'unsent' | 'sent' | 'held'
  tries: number
  /** It has been shown as not sent. */
  stuck: boolean
  /** The length of a recording. */
  samples: number
  groupId?: string
  /** What goes along with a recording. It has been uploaded. */
  files?: SentFile[]
  /** Where the last of its files lies. A history is known to hold them by that, also when it names no id. */
  url?: string
  /** The tab that sees to it. The others show it, and take over when that one ends or the user asks them to. */
  tab: string
}

export interface OutboxEntry extends StoredEntry {
  /** Its files are on their way, and it keeps its place by being added again. Or it only keeps one (`outboxHoldUp`). */
  uploading?: boolean
  /** The connection on which it last went out; none when that was not in this page's life. */
  sentOn?: object
  /** A later connection's history lacked it, and it was not resent: that is left to the person. */
  judged?: boolean
  /** How often it had been sent when a connection's first history lacked it, while it was another tab's. */
  lackedAfter?: number
  /** A recording: mono, 16 kHz. */
  pcm?: Int16Array
  /** The recording's bubble. */
  h?: object
  /** The recording is in the database. */
  stored?: boolean
  /** The database failed to give it back; the next page may have more luck. */
  unreadable?: boolean
}

export type NewInput = Pick<OutboxEntry, 'cmid' | 'kind'> &
  Partial<
    Pick<OutboxEntry, 'brain' | 'payload' | 'quote' | 'ts' | 'pcm' | 'h' | 'groupId' | 'files' | 'url' | 'uploading'>
  >

/** A typed line as the local history remembers it. */
export interface RememberedLine {
  cmid?: string
  text?: string
  brain?: ThreadId
  ts?: number
  quote?: QuoteRef
}

/** The sign by which an input was confirmed. */
export type Confirmation = 'ack' | 'stt' | 'hist' | 'landed'

/** The outbox decides when; the kind decides how. */
export interface KindHandlers {
  /** Hands the input to the transport again, under the same id; true only when that worked. */
  send?(entry: OutboxEntry): boolean
  /** Shows it as not sent, with a tap to resend. True when it does: then only the tap sends it. */
  stuck?(entry: OutboxEntry): boolean
  /** It could not go out again yet: shows it as waiting. */
  waiting?(entry: OutboxEntry): void
  /** Shows it, unless it is shown: it was another tab's, which has ended, or an earlier page's. */
  inherited?(entry: OutboxEntry): void
  /** Whether the local history already holds it as the server's. */
  landed?(entry: OutboxEntry): boolean
  /** Whether it still listens for a sign that the entry arrived. It calls `outboxRelease` when that is over. */
  inDoubt?(entry: OutboxEntry): boolean
  delivered?(entry: OutboxEntry, via: Confirmation): void
  /** The user has taken it back before it arrived: takes it off the screen. Any kind may be asked for any name. */
  withdrawn?(name: string): void
  /** Draws a recording's bubble after a reload. */
  restore?(entry: OutboxEntry, samples: Int16Array): object
  /** The frame of a line that the outbox no longer holds. */
  rebuild?(line: RememberedLine): Up<'text'> | null
}
