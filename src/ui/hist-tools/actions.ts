/** What the menu of a message offers beside its text: quoting it, and deleting it. */

import { t } from '@/i18n'
import type { HistEntry } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { seqOf } from '@/viewcore/chat-list'
import { uiConfirm } from '../confirm'
import { registerMsgMenuItem, setMsgEntryOf } from '../msg-menu'
import { toast } from '../notify'
import { tools } from './deps'
import { canQuote, startQuote } from './start-quote'
import { entryOfBubble } from './tags'

export function initHistActions(): void {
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
