/**
 * When a reply may be acknowledged. "Delivered" must mean that it was in front of the user, so a picture counts only
 * once it has loaded. In doubt we wait: the cloud then says honestly that receipt is not confirmed.
 */

import type { HistEntry } from '@/util/hist-entry'
import { asList, asText } from '@/util/read'

/** Voice bubbles and file chips are complete without their content, so they are not among these. */
export const MEDIA_KINDS: readonly string[] = ['image', 'video']

/** Whether the entry must be seen first. An old entry with an address and no kind is held to that too. */
export function isMediaEntry(entry: HistEntry): boolean {
  return urlsOf(entry).length > 0 && (!entry.kind || MEDIA_KINDS.includes(entry.kind))
}

export function urlsOf(entry: HistEntry): string[] {
  return [entry.url, ...asList(entry.urls)].map(asText).filter(Boolean)
}

/** `shown` holds the addresses that have loaded; a host that keeps no such record acknowledges everything. */
export function shouldAckEntry(entry: HistEntry, shown?: ReadonlySet<string> | readonly string[]): boolean {
  if (!shown || !isMediaEntry(entry)) return true
  return urlsOf(entry).some((url) => ('has' in shown ? shown.has(url) : shown.includes(url)))
}
