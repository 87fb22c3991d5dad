/** Where a resident stands among the entries of the log. */

import type { HistEntry } from '@/util/hist-entry'
import { seqOf } from '@/viewcore/chat-list'

/** The lines that tell what is going on right now, from top to bottom. */
const END_LINES = ['thinking', 'narration', 'work', 'compacting'] as const

export type Place =
  /** Below everything else. */
  | { end: (typeof END_LINES)[number] }
  /** Below all entries, also later ones. */
  | 'last'
  /** Null: above all entries. While the entry is not drawn: as "last". */
  | { after: HistEntry | null }
  /** Above the first entry that is later. */
  | { at: number }
  /** Above the first entry that is later and has no number: the cloud will number this one after those that have. */
  | { sentAt: number }

/** How many of `entries` stand above the place. Places that stay below all of them count on from there. */
export function slotOf(place: Place, entries: readonly HistEntry[]): number {
  if (place === 'last') return entries.length + 1
  if ('end' in place) return entries.length + 2 + END_LINES.indexOf(place.end)
  if ('after' in place) return place.after ? entries.indexOf(place.after) + 1 || slotOf('last', entries) : 0
  const isLater = (entry: HistEntry) =>
    'at' in place ? (entry.ts ?? 0) > place.at : !seqOf(entry) && (entry.ts ?? 0) > place.sentAt
  const later = entries.findIndex(isLater)
  return later < 0 ? entries.length : later
}

export function staysBelow(place: Place, entries: readonly HistEntry[]): boolean {
  return slotOf(place, entries) > entries.length
}
