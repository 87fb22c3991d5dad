/** The one road of an entry that is made or heard on this device, ahead of the cloud's copy. */

import { appendToLog, leave } from '@/ui/log-patch'
import type { HistEntry } from '@/util/hist-entry'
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
