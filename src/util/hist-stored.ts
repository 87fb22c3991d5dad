/** How the history is written for the device's storage when there is not room for all of it: its newest end. */

import { compare, seqOf } from '@/viewcore/chat-list'
import { brainOf } from './brain-id'
import type { HistEntry } from './hist-entry'

/** No entry of the cloud's takes more than this part of the room, so that one very long reply does not crowd out the rest. */
const SHARE_MAX = 1 / 40
/** What every entry may take, however little room there is. */
const SHARE_LEAST = 2000

/** JSON of at most `room` characters. */
export function storedHist(hist: readonly HistEntry[], room: number): string {
  const whole = JSON.stringify(hist)
  if (whole.length <= room) return whole

  const share = Math.max(room * SHARE_MAX, SHARE_LEAST)
  const kept: string[] = []
  let length = 1
  for (const entry of hist.toReversed()) {
    // Nobody else may have the words of one without a number: they are stored whole or not at all.
    const isOurs = seqOf(entry) === 0
    const all = JSON.stringify(entry)
    const text = isOurs || all.length <= share ? all : JSON.stringify(beginningOf(entry, share))
    const isTooLong = length + text.length + 1 > room
    if (isTooLong && !isOurs) break
    if (isTooLong) continue
    kept.push(text)
    length += text.length + 1
  }
  return `[${kept.reverse().join()}]`
}

/** Without what only the beginning is left of, and without all that its thread had before: paging up brings it whole. */
export function withoutCut(hist: HistEntry[]): HistEntry[] {
  const cut = hist.filter((entry) => entry.cut)
  if (cut.length === 0) return hist
  const isBefore = (entry: HistEntry, end: HistEntry) =>
    seqOf(entry) > 0 && brainOf(entry) === brainOf(end) && compare(entry, end) <= 0
  return hist.filter((entry) => !cut.some((end) => isBefore(entry, end)))
}

function beginningOf(entry: HistEntry, length: number): HistEntry {
  const { work, thinking, receipts, codeChecks, ...plain } = entry
  return { ...plain, ...(plain.text && { text: plain.text.slice(0, length / 2) }), cut: 1 }
}
