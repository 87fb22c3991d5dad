/** The grey line under a message that waits in the outbox. It is no error: the message goes out by itself. */

import { t } from '@/i18n'
import { h } from './dom'

export function sendWaitEl(): HTMLElement {
  return h('div', { class: 'sendwait' }, `🕓 ${t('outbox.waiting')}`)
}
