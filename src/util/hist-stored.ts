/** How the history is written for the device's storage when there is not room for all of it: its newest end. */

import type { HistEntry } from './hist-entry'

/** No entry takes more than this part of the room, so that one very long reply does not crowd out the rest. */
const SHARE_MAX = 1 / 40

/** JSON of at most `room` characters. */
export function storedHist(hist: readonly HistEntry[], room: number): string {
  const whole = JSON.stringify(hist)
  if (whole.length <= room) return whole

  const share = room * SHARE_MAX
  const kept: string[] = []
  let length = 1
  for (const entry of hist.toReversed()) {
    const text = JSON.stringify(entry)
    kept.push(text.length <= share ? text : JSON.stringify(beginningOf(entry, share)))
    length += (kept.at(-1)?.length ?? 0) + 1
    if (length > room) {
      kept.pop()
      break
    }
  }
  return `[${kept.reverse().join()}]`
}

/** The cloud's copy fills in the rest. */
function beginningOf(entry: HistEntry, length: number): HistEntry {
  const { work, thinking, receipts, codeChecks, ...plain } = entry
  return { ...plain, ...(plain.text && { text: plain.text.slice(0, length / 2) }) }
}
