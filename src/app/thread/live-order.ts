/**
 * The cloud numbers lines in an order of its own: a recalled one at once, a waiting one only after its turn. Numbered
 * entries sort first, so lines would leap over each other and back. Here they keep the order in which they were seen.
 */

import type { HistEntry } from '@/util/hist-entry'
import { seqOf } from '@/viewcore/chat-list'

/** A counter, because an entry takes the cloud's time together with its number. */
const rankOf = new WeakMap<HistEntry, number>()
let seen = 0

/** The entry was sent or received live, after all that were noted before it. One that takes time to send is noted first. */
export function noteLive(entry: HistEntry): void {
  if (!rankOf.has(entry)) rankOf.set(entry, ++seen)
}

/** Moves each live entry that has no number yet ahead of those that came after it. */
export function inLiveOrder(sorted: readonly HistEntry[]): HistEntry[] {
  const list = [...sorted]
  sorted.forEach((entry, at) => {
    // A line that failed belongs at the end, where it is seen and where it will stand once it is sent again.
    if (entry.fail) rankOf.delete(entry)
    const rank = !seqOf(entry) && rankOf.get(entry)
    const place = rank ? list.findIndex((other) => (rankOf.get(other) ?? 0) > rank) : -1
    if (place >= 0 && place < at) list.splice(place, 0, ...list.splice(at, 1))
  })
  return list
}
