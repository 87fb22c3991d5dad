/** What one history sync knows, and the few steps on it that frames, pages and requests share. */

import { attempt, mayFail } from '@/util/attempt'
import type { HistEntry } from '@/util/hist-entry'
import { asRecord } from '@/util/read'
import { type Table, table } from '@/util/table'
import { compare, idOf, type Placed, positiveCount, seqOf, timeOf } from '../chat-list'

export type HistQuery = { brain: string } & Record<string, string | number | undefined>

/** Status -2: no answer. Status 0: the account changed meanwhile. */
export interface HistAnswer {
  ok: boolean
  status: number
  result?: unknown
  reason?: string
}

type Request = (query: HistQuery) => Promise<HistAnswer>

export type ChangeReason = 'start' | 'end' | 'page' | 'around' | 'deleted' | 'clear' | 'removed' | 'logout'

export interface HistSyncIo {
  /** The host's own entries, of all threads. */
  base?(): readonly HistEntry[]
  page?: Request
  search?: Request
  del?(query: { brain: string; seq: number; ts: number }): Promise<HistAnswer>
  /** The host drops its own copy of the thread. */
  clearBase?(bk: string): void
  /** The empty `bk` means every thread. */
  onChange?(bk: string, why: ChangeReason): void
  onEpochs?(epochs: Table<number>): void
  onAuth?(): void
  now?(): number
  setTimeout?(run: () => void, ms: number): unknown
}

/** A `history` frame, as far as it can be trusted. */
export interface HistFrame {
  entries?: HistEntry[]
  brain?: string
  reconcile?: unknown
  resetEpoch?: unknown
  resetEpochs?: unknown
  floor?: unknown
}

/** What `frame` learnt from a full frame; the host hands it to `prune` after its merge. */
export interface FrameTicket {
  fp: string
  gen: number
  /** Thread → new epoch. */
  changed: Map<string, number>
  ids: Set<string>
  oldest: Map<string, HistEntry>
  empty: boolean
  /** It reaches back to what the device had: nothing is missing between the two. */
  joins: boolean
  /** Until the current dispatch ends. */
  live: boolean
}

/** Where a thread's older pages go on. */
export interface Position {
  cursor?: string
  /** Opaque: the lower edge of a full frame. Without a cursor the page below it comes first. */
  floor?: string
}

/** Entries are missing behind one that the device has. */
export interface Gap extends Position {
  /** The newest entry above the gap. */
  after: Placed
  /** A jump's gap is filled from its upper end, that of an absence from its lower one. */
  from: 'above' | 'below'
  /** "due": it is filled when the thread is shown. */
  state: 'due' | 'loading' | 'more' | 'retry'
}

export interface LineState {
  /** Identity stamp → entry: fetched from the cloud, or moved out of the host's copy. */
  older: Map<string, HistEntry>
  /** Leads to the page above the entry with the stamp `cursorAt`. */
  cursor?: string
  cursorAt?: string
  /** A page is under way. */
  loading: boolean
  /** The last page did not come. */
  failed: boolean
  /** The cloud has nothing older. */
  done: boolean
  gaps: Set<Gap>
}

export interface Sync {
  io: HistSyncIo
  /** Rises with every full frame and logout; an answer from another generation is stale. */
  gen: number
  /** Rises with every logout. */
  person: number
  /** Opaque: the lower edge of what the last full frame carried. */
  floor?: string
  epochs: Table<number>
  lines: Map<string, LineState>
  deleted: Set<string>
  ticket?: FrameTicket
  seenFrames: WeakSet<HistFrame>
  searchAt: number[]
  gapChecks: { active: number; waiting: (() => void)[] }
}

const NO_ANSWER: HistAnswer = { ok: false, status: -2, reason: 'net' }

export function newSync(io: HistSyncIo): Sync {
  return {
    io,
    gen: 0,
    person: 0,
    epochs: table(),
    lines: new Map(),
    deleted: new Set(),
    seenFrames: new WeakSet(),
    searchAt: [],
    gapChecks: { active: 0, waiting: [] },
  }
}

/** The key of a thread: the old names of the cloud assistant fold to "assistant". */
export function bkOf(thread: string | null | undefined): string {
  return !thread || thread === 'master' || thread === 'orlavo' ? 'assistant' : String(thread)
}

export function delKey(thread: string | undefined, seq: unknown, ts: unknown): string {
  return `${bkOf(thread)}|${positiveCount(seq)}|${Number(ts) || 0}`
}

export function lineOf(sync: Sync, bk: string): LineState {
  const line = sync.lines.get(bk) ?? {
    older: new Map(),
    loading: false,
    failed: false,
    done: false,
    gaps: new Set(),
  }
  sync.lines.set(bk, line)
  return line
}

export function epochOf(sync: Sync, bk: string): number {
  return sync.epochs[bk] ?? 0
}

export function isDeleted({ deleted }: Sync, entry: Placed & { brain?: string }): boolean {
  return deleted.size > 0 && deleted.has(delKey(entry.brain, entry.seq, entry.ts))
}

/** Marks an entry deleted for the rest of this identity; true when that is news. */
export function bury(sync: Sync, entry: Placed & { brain?: string }): boolean {
  if (!seqOf(entry)) return false
  sync.lines.get(bkOf(entry.brain))?.older.delete(idOf(entry))
  const before = sync.deleted.size
  return sync.deleted.add(delKey(entry.brain, entry.seq, timeOf(entry))).size > before
}

/** An entry that comes again stays the same record, so that the host need not draw it anew. */
export function cache(sync: Sync, bk: string, entries: HistEntry[]): void {
  const { older } = lineOf(sync, bk)
  for (const entry of entries) {
    const known = older.get(idOf(entry))
    if (known) Object.assign(known, entry)
    else if (!isDeleted(sync, entry)) older.set(idOf(entry), entry)
  }
}

/** The record that a thread shows already for an entry that comes with a frame, with the news in it. */
export function cachedRecord(sync: Sync, entry: HistEntry): HistEntry {
  const known = seqOf(entry) > 0 && sync.lines.get(bkOf(entry.brain))?.older.get(idOf(entry))
  return known ? Object.assign(known, entry) : entry
}

/** Nothing is missing within this stretch. `joined`: nor between its end and what the device has behind it. */
export function closeGapsIn({ gaps }: LineState, stretch: HistEntry[], joined = false): void {
  const [first] = stretch
  const last = stretch.at(-1)
  for (const gap of gaps) {
    if (!first || !last || compare(gap.after, first) < 0) continue
    if (compare(gap.after, last) < (joined ? 1 : 0)) gaps.delete(gap)
  }
}

/** What the device has of a thread, unsorted and without what the cloud has yet to number. */
export function knownOf({ io, lines }: Sync, bk: string, local = io.base?.() ?? []): HistEntry[] {
  const own = local.filter((entry) => !entry.pend && bkOf(entry.brain) === bk)
  return [...(lines.get(bk)?.older.values() ?? []), ...own]
}

/** Forgets a thread that was cleared elsewhere, here and in the host. */
export function startEpoch(sync: Sync, bk: string, epoch: number): void {
  sync.lines.delete(bk)
  sync.epochs[bk] = epoch
  tellEpochs(sync)
  attempt('hist-sync', () => sync.io.clearBase?.(bk))
}

/** False for a page from before the thread was last cleared. A page from after it clears the thread first. */
export function admitEpoch(sync: Sync, bk: string, resetEpoch: unknown): boolean {
  const epoch = positiveCount(resetEpoch)
  if (epoch > epochOf(sync, bk)) startEpoch(sync, bk, epoch)
  return epoch === epochOf(sync, bk)
}

export function tell(sync: Sync, bk: string, why: ChangeReason): void {
  attempt('hist-sync', () => sync.io.onChange?.(bk, why))
}

export function tellEpochs(sync: Sync): void {
  attempt('hist-sync', () => sync.io.onEpochs?.(table(sync.epochs)))
}

export function tellIfRefused(sync: Sync, { status }: { status: number }): void {
  if (status === 401) attempt('hist-sync', () => sync.io.onAuth?.())
}

/** Never rejects. */
export async function ask<Query>(request: ((query: Query) => Promise<HistAnswer>) | undefined, query: Query) {
  const answer = (await mayFail('hist-sync', () => request?.(query))) ?? NO_ANSWER
  return { ok: answer.ok, status: answer.status, reason: answer.reason || 'net', result: asRecord(answer.result) }
}
