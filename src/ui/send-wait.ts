/** What stands under a message that has not left: that it waits or was not sent, and the key that takes it back. */

import { t } from '@/i18n'
import { h } from './dom'

/** Grey, and no error: the message goes out by itself. */
export function sendWaitEl(): HTMLElement {
  return h('div', { class: 'sendwait' }, `🕓 ${t('outbox.waiting')}`)
}

export function unsentEl(mark: HTMLElement): HTMLElement {
  return h(
    'div',
    { class: 'unsent' },
    mark,
    h('button', { type: 'button', class: 'mf-act takeback' }, t('hist.delete')),
  )
}
