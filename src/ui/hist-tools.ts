/** What the user does with the history of the open thread: scroll back, quote, jump, search, delete. */

import { t } from '@/i18n'
import { isOpenThread } from '@/net/active-brain'
import type { HistEntry } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { seqOf } from '@/viewcore/chat-list'
import { uiConfirm } from './confirm'
import { type HistToolsDeps, setTools, tools } from './hist-tools/deps'
import { watchHeadFit } from './hist-tools/head-fit'
import { initPaging } from './hist-tools/paging'
import { canQuote, clearQuote, startQuote } from './hist-tools/quote'
import { entryOfBubble } from './hist-tools/tags'
import { withRoom } from './lazy'
import { closeMsgMenu, registerMsgMenuItem, setMsgEntryOf } from './msg-menu'
import { toast } from './notify'
import type { Sheet } from './sheet'

export type { HistToolsDeps } from './hist-tools/deps'
export { watchLateHeight } from './hist-tools/late-height'
export { decorate, lastWindow, notePinned, onSyncChange, windowFrom } from './hist-tools/paging'
export { clearQuote, peekQuote, quoteBlock, takeQuote } from './hist-tools/quote'
export { bubbleOf, captureAnchor, entryOfBubble, restoreAnchor, tagBubble } from './hist-tools/tags'

let searchSheet: Sheet | undefined

export function initHistTools(deps: HistToolsDeps): void {
  setTools(deps)
  initPaging()
  watchHeadFit()
  deps.searchButton.addEventListener('click', openSearch)
  setMsgEntryOf(entryOfBubble)
  registerMsgMenuItem({
    id: 'quote',
    label: 'hist.quote',
    icon: 'text-quote',
    when: ({ entry }) => !!entry && canQuote(entry),
    run: ({ entry }) => entry && startQuote(entry),
  })
  registerMsgMenuItem({
    id: 'delete',
    label: 'hist.delete',
    icon: 'trash-2',
    when: ({ entry }) => !!entry && seqOf(entry) > 0,
    run: ({ entry }) => entry && confirmDelete(entry),
  })
}

/** Nothing of one person's messages, or of one thread's, stays open for the next. */
export function resetHistTools(): void {
  clearQuote()
  closeMsgMenu()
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

function confirmDelete(entry: HistEntry): void {
  const samePerson = watchIdentity()
  uiConfirm({
    title: t('hist.del_title'),
    body: t('hist.del_body'),
    okLabel: t('hist.delete'),
    cancelLabel: t('hist.cancel'),
    danger: true,
    onOk: () => void deleteEntry(),
  })

  async function deleteEntry(): Promise<void> {
    const { ok } = await tools.sync.del(entry)
    if (!samePerson()) return
    if (ok) tools.dropDeleted()
    else toast(t('hist.del_failed'))
  }
}
