/** What makes a live entry and the server's copy of it candidates for each other. */

import { brainOf } from './brain-id'
import { entryUrls, type HistEntry, trimmedText, urlTail } from './hist-entry'
import { sameSpeaker } from './hist-merge'
import { textAsServerKeeps } from './kept-text'

/**
 * A recording is known by its address, since the live copy holds only the words that streamed. A file's key has
 * neither caption nor kind: the server moves the one, and each end derives the other by itself.
 */
export function histKey(entry: HistEntry): string {
  const speaker = `${brainOf(entry)}|${entry.r ?? ''}`
  const [first] = entryUrls(entry)
  if (first === undefined) {
    const text = trimmedText(entry)
    return `${speaker}|${entry.kind || 'text'}|${entry.r === 'me' ? textAsServerKeeps(text) : text}`
  }
  if (entry.kind === 'voice') return `voice|${speaker}|${urlTail(first)}`
  return `file|${speaker}|${urlTail(entry.url)}|${urlTail(first)}`
}

/**
 * Two copies of one recording, or one reply kept as text on one side and as voice on the other. Of the user's lines
 * that would be two: "Yes" was spoken once, and typed later.
 */
export function histSweep(pending: HistEntry, numbered: HistEntry): boolean {
  if (pending.kind !== 'voice' && numbered.kind !== 'voice') return false
  if (!sameSpeaker(pending, numbered)) return false
  const same = (read: (entry: HistEntry) => string) => read(pending) !== '' && read(pending) === read(numbered)
  if (pending.kind === numbered.kind) {
    // Any sentence will do: the first ones are missing here when the line was lost while they were spoken.
    const first = urlTail(entryUrls(pending)[0])
    return first !== '' && entryUrls(numbered).some((url) => urlTail(url) === first)
  }
  if (pending.r === 'me') return false
  return (pending.kind === 'text' || numbered.kind === 'text') && same(trimmedText)
}
