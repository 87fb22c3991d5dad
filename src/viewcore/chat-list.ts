/**
 * Which history entries are drawn, in which order, and when two of them are the same entry.
 * The desktop app runs these very rules, so that one conversation looks alike on both screens.
 */

import { entryUrls, type HistEntry, trimmedText } from '@/util/hist-entry'
import { asList, asRecord, asText, isRecord } from '@/util/read'

/** What places an entry in its thread. Search hits, quotes and deletion marks have it too. */
export type Placed = Pick<HistEntry, 'seq' | 'ts' | 'pend'>

export const ViewChatList = { displayable, hasWork, isMediaKind, tierOf, compare, sorted, idOf, sameEntry }
Object.assign(globalThis, { ViewChatList })

/** There is never an empty bubble. A kind that we do not know counts as text, so that no end hides it. */
export function displayable(entry: HistEntry): boolean {
  if (!isRecord(entry)) return false
  if (isMediaKind(entry.kind)) return hasUrl(entry)
  if (trimmedText(entry) || hasWork(entry)) return true
  return entry.kind === 'voice' ? hasUrl(entry) : asList(entry.receipts).some((one) => asText(asRecord(one).t).trim())
}

export function hasWork(entry: HistEntry): boolean {
  return asList(entry.work?.steps).length > 0
}

export function isMediaKind(kind: string | undefined): boolean {
  return kind === 'image' || kind === 'video' || kind === 'file'
}

/** 0: from before the cloud numbered entries. 1: numbered. 2: just sent or received, so it stays at the end. */
export function tierOf(entry: Placed): 0 | 1 | 2 {
  if (seqOf(entry)) return 1
  return entry.pend ? 2 : 0
}

export function compare(a: Placed, b: Placed): number {
  return tierOf(a) - tierOf(b) || seqOf(a) - seqOf(b) || timeOf(a) - timeOf(b)
}

/** A new list in display order. Ties keep their places: the language guarantees a stable sort. */
export function sorted<Entry extends Placed>(entries: readonly Entry[]): Entry[] {
  return [...entries].sort(compare)
}

/** The identity stamp: "s12.34", or "t34" without a number. The number alone collided in old histories. */
export function idOf(entry: Placed): string {
  const seq = seqOf(entry)
  return seq ? `s${seq}.${timeOf(entry)}` : `t${timeOf(entry)}`
}

export function sameEntry(a: HistEntry | undefined, b: HistEntry | undefined): boolean {
  return !!a && !!b && idOf(a) === idOf(b) && (a.r ?? '') === (b.r ?? '')
}

/** The server's number, or 0 for an entry that has none. */
export function seqOf(entry: Placed): number {
  return positiveCount(entry.seq)
}

export function newestNumber(entries: readonly Placed[]): number {
  return entries.reduce((newest, entry) => Math.max(newest, seqOf(entry)), 0)
}

export function timeOf(entry: Placed): number {
  return Number(entry.ts) || 0
}

/** A safe whole number above 0; anything else counts as 0. */
export function positiveCount(value: unknown): number {
  const count = Number(value)
  return Number.isSafeInteger(count) && count > 0 ? count : 0
}

function hasUrl(entry: HistEntry): boolean {
  return Boolean(entry.url) || entryUrls(entry).some(Boolean)
}
