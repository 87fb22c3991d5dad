/** What the user does with the history of the open thread: scroll back, quote, jump, search, delete. */

import { isOpenThread } from '@/net/active-brain'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { type HistToolsDeps, setTools } from './hist-tools/deps'
import { watchHeadFit } from './hist-tools/head-fit'
import { initPaging } from './hist-tools/paging'
import { showQuote } from './hist-tools/quote'
import { withRoom } from './lazy'
import type { Sheet } from './sheet'

export type { HistToolsDeps } from './hist-tools/deps'
export { decorate, lastWindow, notePinned, onSyncChange, windowFrom } from './hist-tools/paging'
export { clearQuote, peekQuote, quoteBlock, takeQuote, takeQuotesFromLastPage } from './hist-tools/quote'
export { bubbleOf, entryOfBubble, tagBubble } from './hist-tools/tags'

let searchSheet: Sheet | undefined

export function initHistTools(deps: HistToolsDeps): void {
  setTools(deps)
  initPaging()
  watchHeadFit()
  deps.searchButton.addEventListener('click', openSearch)
}

/** Nothing of one person's messages, or of one thread's, stays open for the next. A quote waits for its thread. */
export function resetHistTools(): void {
  showQuote()
  searchSheet?.close()
  searchSheet = undefined
}
onWipe('history sync, quote, search and menu', resetHistTools)
onThreadCleared((thread) => isOpenThread(thread) && resetHistTools())

function openSearch(click: Event): void {
  click.stopPropagation()
  withRoom(import('./hist-tools/search'), (room) => {
    searchSheet?.close()
    searchSheet = room.openSearch()
  })
}
