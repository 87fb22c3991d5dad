/** What the menu of a message offers beside its text: quoting it, and deleting it. */

import { t } from '@/i18n'
import { outboxHas, outboxIdOf } from '@/net/outbox'
import { outboxQuestion } from '@/net/outbox/take-back'
import { type HistEntry, urlTail } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { seqOf } from '@/viewcore/chat-list'
import { type ConfirmOptions, uiConfirm } from '../confirm'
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
    when: ({ entry, bubble }) => isOnItsWay(bubble) || (!!entry && seqOf(entry) > 0),
    run: ({ entry, bubble }) => (isOnItsWay(bubble) ? askToTakeBack(bubble) : entry && confirmDelete(entry)),
  })
}

/** For a message that has not arrived, as far as anybody knows. While the question stands, it does not leave. */
export function askToTakeBack(bubble: HTMLElement): void {
  const { mayHaveLeft, takeBack, keep } = outboxQuestion(nameOf(bubble))
  askToDelete({
    body: t(mayHaveLeft ? 'outbox.del_unsure' : 'outbox.del_body'),
    onOk: () => takeBack() || toast(t('outbox.del_late')),
    onDismiss: keep,
  })
}

function confirmDelete(entry: HistEntry): void {
  const samePerson = watchIdentity()
  askToDelete({ body: t('hist.del_body'), onOk: () => void deleteEntry() })

  async function deleteEntry(): Promise<void> {
    const { ok } = await tools.sync.del(entry)
    if (!samePerson()) return
    if (ok) tools.dropDeleted()
    else toast(t('hist.del_failed'))
  }
}

function askToDelete(question: Pick<ConfirmOptions, 'body' | 'onOk' | 'onDismiss'>): void {
  const words = { title: t('hist.del_title'), okLabel: t('hist.delete'), cancelLabel: t('hist.cancel') }
  uiConfirm({ ...words, danger: true, ...question })
}

/** One without a mark may have gone into a line that is dead, and would go out again on the next. */
function isOnItsWay(bubble: HTMLElement): boolean {
  return bubble.querySelector(':scope > .unsent') !== null || outboxHas(nameOf(bubble))
}

/** A recording is no entry yet, and a file has no id. */
function nameOf(bubble: HTMLElement): string {
  const { cmid, url } = entryOfBubble(bubble) ?? { cmid: bubble.dataset.mf }
  return outboxIdOf({ cmid, url }) || urlTail(url)
}
