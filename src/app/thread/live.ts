/** The one road of an entry that is made or heard on this device, ahead of the cloud's copy. */

import { logEl } from '@/ui/bubble'
import { appendToLog, leave } from '@/ui/log-patch'
import type { HistEntry } from '@/util/hist-entry'
import { dupNarrationDrop } from '@/viewcore/narration-dup'
import { bubbleIn, renderEntry } from './entry'
import { itemOf, noteLogChanged } from './paint'
import { inOpenThread, pushHist } from './store'

/** Stores the entry, and gives its bubble when its thread is open. A `resident` becomes that bubble where it stands. */
export function addLive(entry: HistEntry, resident?: HTMLElement): HTMLElement | undefined {
  pushHist(entry)
  if (!inOpenThread(entry)) {
    if (resident) leave(resident)
    return undefined
  }
  // Should the entry be deleted before the next drawing, the thread would look unchanged and leave the bubble standing.
  noteLogChanged()
  return bubbleIn(appendToLog(itemOf(entry), () => renderEntry(entry, { entering: true, bubble: resident })))
}

/** Takes away the narration that the final text of a reply repeats. True when there was some. */
export function dropDupNarrationDom(text: string): boolean {
  const bubbles = [...logEl.querySelectorAll('.bubble.narration')]
  const said = bubbles.map((bubble) => bubble.querySelector('.ntext')?.textContent ?? '')
  const repeats = dupNarrationDrop(said, text)
  for (const at of repeats) bubbles[at]?.remove()
  return repeats.length > 0
}
