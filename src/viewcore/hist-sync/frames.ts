/** What `history` and `history_removed` frames change in the sync, and the list that a thread shows as a result. */

import { type HistEntry, trimmedText } from '@/util/hist-entry'
import { asRecord, asText, isRecord } from '@/util/read'
import { table } from '@/util/table'
import type { RemovedEntry } from '@/wire/types'
import { compare, displayable, idOf, newestNumber, positiveCount, seqOf, sorted } from '../chat-list'
import { checkInTurn, isUnchecked } from './paging'
import {
  bkOf,
  bury,
  epochOf,
  type FrameTicket,
  type HistFrame,
  isDeleted,
  lineOf,
  type Sync,
  startEpoch,
  tell,
  tellEpochs,
} from './state'

/** Begins a new generation. One dispatch may hand the same frame to two consumers; it counts once. */
export function frame(sync: Sync, full: HistFrame): FrameTicket | undefined {
  if (full.reconcile) return undefined
  const entries = full.entries ?? []
  const fp = fingerprint(full, entries)
  if (sync.ticket && (sync.seenFrames.has(full) || (sync.ticket.live && sync.ticket.fp === fp))) return sync.ticket

  sync.gen++
  const changed = changedEpochs(sync, full)
  for (const [bk, epoch] of changed) startEpoch(sync, bk, epoch)
  sync.floor = asText(full.floor) || undefined
  for (const line of sync.lines.values()) line.failed = false

  const ids = new Set(entries.map(idOf))
  const empty = ids.size === 0
  const numbers = entries.map(seqOf).filter(Boolean)
  const joins = empty || Math.min(...numbers) <= newestNumber(sync.io.base?.() ?? [])
  const ticket = { fp, gen: sync.gen, changed, ids, oldest: oldestByLine(entries), empty, joins, live: true }
  sync.ticket = ticket
  sync.seenFrames.add(full)
  void Promise.resolve().then(() => Object.assign(ticket, { live: false }))
  return ticket
}

/**
 * Sorts out the local entries that a full frame did not carry. A pending reply that the frame did not claim never
 * happened. Where something may be missing between a thread's entries and the frame, the numbered ones move to the
 * older cache, and there is a gap.
 */
export function prune(
  sync: Sync,
  ticket: FrameTicket | undefined,
  local: readonly HistEntry[],
  onlyLine?: string,
  inFrame?: (entry: HistEntry) => boolean,
): HistEntry[] {
  if (!ticket || ticket.empty) return [...local]
  const isOurs = (bk: string) => (!onlyLine || onlyLine === bk) && !ticket.changed.has(bk)
  const isMissing = (entry: HistEntry) => isOurs(bkOf(entry.brain)) && !ticket.ids.has(idOf(entry))
  const keep = local.filter((entry) => {
    if (!isMissing(entry)) return true
    return seqOf(entry) ? ticket.joins : !entry.pend || entry.r !== 'cc' || inFrame?.(entry)
  })
  if (!ticket.joins) adopt(sync, local.filter(isMissing))
  for (const [bk, { gaps }] of [...sync.lines].filter(([bk]) => isOurs(bk))) {
    if (!ticket.joins) openGap(sync, ticket, bk)
    for (const gap of gaps) {
      if (gap.state === 'retry') gap.state = 'due'
      if (isUnchecked(gap)) void checkInTurn(sync, bk, gap)
    }
  }
  return keep
}

/** Behind the newest entry that the thread had before the frame. */
function openGap(sync: Sync, ticket: FrameTicket, bk: string): void {
  const { older, gaps } = lineOf(sync, bk)
  const after = sorted([...older.values()].filter((entry) => !ticket.ids.has(idOf(entry)))).at(-1)
  if (!after) return
  // Nothing has come into the last one yet.
  for (const gap of gaps) if (compare(gap.after, after) === 0) gaps.delete(gap)
  gaps.add({ after, from: 'below', floor: sync.floor, state: 'due' })
}

/** Takes what the host cut off its copy. These may lie above the floor, where paging would not bring them back. */
export function adopt(sync: Sync, entries: readonly HistEntry[]): void {
  for (const entry of entries) {
    if (seqOf(entry) && !isDeleted(sync, entry)) lineOf(sync, bkOf(entry.brain)).older.set(idOf(entry), entry)
  }
}

/** Keeps only the newest entries of a thread's cache. Paging up brings the others back. */
export function trimOlder(sync: Sync, bk: string, keep: number): void {
  const line = lineOf(sync, bk)
  const kept = sorted([...line.older.values()]).slice(-keep)
  line.older = new Map(kept.map((entry) => [idOf(entry), entry]))
  line.done = false
  for (const gap of line.gaps) if (kept[0] && compare(gap.after, kept[0]) < 0) line.gaps.delete(gap)
}

/**
 * What the host may store: its own entries and the older ones, but of each thread only what reaches to its end without
 * a gap. The next page of the app would not know of one.
 */
export function lasting(sync: Sync, local: readonly HistEntry[]): HistEntry[] {
  const own = new Set(local.map(idOf))
  const lines = [...sync.lines].filter(([, { older }]) => older.size > 0)
  const older = lines.flatMap(([, line]) => {
    const after = [...line.gaps].map((gap) => gap.after)
    return [...line.older.values()].filter(
      (entry) => !own.has(idOf(entry)) && after.every((end) => compare(entry, end) > 0),
    )
  })
  return older.length > 0 ? sorted([...older, ...local]) : [...local]
}

/** The threads that an incremental frame showed to be cleared: its own, or none. */
export function reconcile(sync: Sync, partial: HistFrame): string[] {
  const risen = risenEpoch(sync, partial)
  for (const [bk, epoch] of risen) startEpoch(sync, bk, epoch)
  return [...risen.keys()]
}

/** Drops a thread's older cache and paging position; the host clears its own copy. An epoch only rises here. */
export function clearLine(sync: Sync, thread: string, resetEpoch: unknown): void {
  const bk = bkOf(thread)
  sync.lines.delete(bk)
  for (const [, epoch] of risenEpoch(sync, { brain: bk, resetEpoch })) {
    sync.epochs[bk] = epoch
    tellEpochs(sync)
  }
  tell(sync, bk, 'clear')
}

export function hydrateEpochs(sync: Sync, stored: unknown): void {
  for (const [brain, resetEpoch] of Object.entries(asRecord(stored))) {
    for (const [bk, epoch] of risenEpoch(sync, { brain, resetEpoch })) sync.epochs[bk] = epoch
  }
}

/** Takes the marks of a `history_removed` frame, and says how many were news. */
export function removed(sync: Sync, marks: { removed?: readonly Partial<RemovedEntry>[] }): number {
  const count = (marks.removed ?? []).filter((mark) => bury(sync, mark)).length
  if (count > 0) tell(sync, '', 'removed')
  return count
}

export function logout(sync: Sync): void {
  sync.gen++
  sync.person++
  sync.lines.clear()
  sync.deleted.clear()
  Object.assign(sync, { floor: undefined, ticket: undefined, epochs: table(), searchAt: [] })
  tellEpochs(sync)
  tell(sync, '', 'logout')
}

/** The entries of one thread to draw, in order. The host's copy wins over the cache: it has the newest marks. */
export function view(sync: Sync, bk: string, local: readonly HistEntry[]): HistEntry[] {
  const cached = [...(sync.lines.get(bk)?.older.values() ?? [])]
  const inThread = local.filter((entry) => bkOf(entry.brain) === bk)
  const own = withoutOvertaken(inThread, cached)
  const ownUnnumbered = new Set(own.filter((entry) => !seqOf(entry)).map(idOf))
  const all = [...cached.filter((entry) => seqOf(entry) || !ownUnnumbered.has(idOf(entry))), ...own].sort(compare)
  // Copies of a numbered entry are neighbours now, the host's last. Unnumbered ones may look alike, and all show.
  const isLastCopy = (entry: HistEntry, next?: HistEntry) => !next || !seqOf(entry) || compare(entry, next) !== 0
  return all.filter((entry, at) => isLastCopy(entry, all[at + 1]) && displayable(entry) && !isDeleted(sync, entry))
}

/**
 * A page can bring a running turn before a frame has numbered the host's pending copies of it. A live reply has no id,
 * so it is known by its words, and only among what follows the line that it answers.
 */
function withoutOvertaken(own: HistEntry[], cached: HistEntry[]): HistEntry[] {
  const waiting = new Set(own.map(({ pend, cmid }) => pend && cmid))
  const since = Math.min(...cached.filter(({ cmid }) => cmid && waiting.has(cmid)).map(seqOf))
  const nameOf = (entry: HistEntry) => (entry.r === 'me' && entry.cmid) || trimmedText(entry)
  const left = [...own]
  for (const paged of cached.filter((entry) => seqOf(entry) >= since)) {
    const at = left.findIndex((entry) => entry.pend && entry.r === paged.r && nameOf(entry) === nameOf(paged))
    if (at >= 0) left.splice(at, 1)
  }
  return left
}

/** With the account's whole table any difference counts: a fall means that older data came back. */
function changedEpochs(sync: Sync, full: HistFrame): Map<string, number> {
  if (!isRecord(full.resetEpochs)) return risenEpoch(sync, full)
  const cloud = table(full.resetEpochs)
  const all = Object.keys({ ...cloud, ...sync.epochs }).map((bk) => [bk, positiveCount(cloud[bk])] as const)
  return new Map(all.filter(([bk, epoch]) => epoch !== epochOf(sync, bk)))
}

function risenEpoch(sync: Sync, { brain, resetEpoch }: HistFrame): Map<string, number> {
  const [bk, epoch] = [bkOf(brain), positiveCount(resetEpoch)]
  return new Map(epoch > epochOf(sync, bk) ? [[bk, epoch]] : [])
}

function oldestByLine(entries: HistEntry[]): Map<string, HistEntry> {
  const oldest = new Map<string, HistEntry>()
  for (const entry of entries) {
    const known = oldest.get(bkOf(entry.brain))
    if (!known || compare(entry, known) < 0) oldest.set(bkOf(entry.brain), entry)
  }
  return oldest
}

function fingerprint({ brain, floor, resetEpoch, resetEpochs }: HistFrame, entries: HistEntry[]): string {
  const epochs = isRecord(resetEpochs) ? Object.entries(resetEpochs).sort() : '-'
  const ends = [entries[0], entries.at(-1)].map((entry) => entry && idOf(entry))
  return [brain, floor, resetEpoch, epochs, entries.length, ...ends].join('|')
}
