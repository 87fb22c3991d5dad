/** The sheet in which somebody tells us what they think. Only what they typed there is sent. */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { h } from './dom'
import { toast } from './notify'
import { openSheet } from './sheet'
import './me-sheets.css'

const TEXT_MAX = 2000

/** `submit` says whether the line took the text. Closing the sheet, as the wipe does, leaves nothing of it. */
export function openFeedback(submit: (text: string) => Promise<boolean>): void {
  const title = t('feedback.title')
  const field = h('textarea', {
    class: 'field',
    rows: 4,
    maxlength: TEXT_MAX,
    dir: 'auto',
    placeholder: t('feedback.placeholder'),
    'aria-label': title,
    'data-autofocus': true,
  })
  const sheet = openSheet(
    { id: 'feedback', label: title },
    h('h2', { class: 'cdphead' }, title),
    field,
    h(
      'div',
      { class: 'cfmacts' },
      h('button', { class: 'cfmbtn', onclick: () => sheet.close() }, t('common.cancel')),
      h('button', { class: 'cfmbtn cfmok', onclick: () => void send() }, t('feedback.submit')),
    ),
  )
  let sending = false

  async function send(): Promise<void> {
    const text = field.value.trim()
    if (!text) {
      toast(t('feedback.empty'))
      return field.focus()
    }
    if (sending) return
    const samePerson = watchIdentity()
    sending = true
    const sent = await submit(text).catch(() => false)
    sending = false
    if (!samePerson()) return
    toast(t(sent ? 'feedback.sent' : 'feedback.failed'))
    if (sent) sheet.close()
  }
}
