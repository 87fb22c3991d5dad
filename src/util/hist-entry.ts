/** One entry of the conversation history as this device keeps it, and the small readings of it that all share. */

import type { WireEntry } from '@/wire/types'
import { asText } from './read'
import { ENTRY } from './read-frame/entry'
import { read } from './shape'

/** A server entry keeps every field it came with; a local one has no `seq` until the server's copy claims it. */
export interface HistEntry extends Partial<WireEntry> {
  r: WireEntry['r']
  /** The body under its old name, in entries that earlier versions stored. */
  t?: string
  /** Exists only here so far. */
  pend?: 1
  /** When the cloud said that it had taken this line; its number is still to come. */
  acked?: number
  /** Parked in the outbox. */
  wait?: 1
  /** Judged not delivered. */
  fail?: 1
  /** Stored without its end, for want of room. */
  cut?: 1
}

/** The entries of a stored list or a fetched page. What is no entry is dropped, so that it cannot stop the rest. */
export function entriesIn(list: unknown): HistEntry[] {
  return read<HistEntry[]>([ENTRY], list) ?? []
}

/** The words on screen: an edited line shows its edit, while `text` stays as first sent and identifies it. */
export function shownText(entry: HistEntry): string {
  const edit = entry.r === 'me' && asText(entry.edited?.text)
  return edit || String(entry.text || entry.t || '')
}

export function trimmedText(entry: HistEntry): string {
  return String(entry.text ?? entry.t ?? '').trim()
}

/** The segments of a voice reply, else the one address, else none. */
export function entryUrls({ url, urls }: HistEntry): string[] {
  if (Array.isArray(urls) && urls.length > 0) return urls
  return url ? [url] : []
}

/** The path of a media address, so that one file compares equal across hosts and in its relative form. */
export function urlTail(address: unknown): string {
  const path = asText(address)
  const absolute = /^[a-z][a-z\d+.-]*:\/\/[^/?#]*([^?#]*)/i.exec(path)
  if (absolute) return absolute[1] || '/'
  if (/^\/(?!\/)/.test(path)) return path
  const slash = path.indexOf('/', 2)
  return slash < 0 ? path : path.slice(slash)
}
