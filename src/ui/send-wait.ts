/** The grey line under a message that waits in the outbox. It is no error: the message goes out by itself. */

import { t } from '@/i18n'
import { h } from './dom'

export const SEND_WAIT_CLASS = 'sendwait'

export function sendWaitEl(): HTMLElement {
  return h('div', { class: SEND_WAIT_CLASS }, `🕓 ${t('outbox.waiting')}`)
}
