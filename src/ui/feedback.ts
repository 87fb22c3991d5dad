/** The sheet in which somebody tells us what they think. Only what they typed there is sent. */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { onWipe } from '@/util/wipe'
import { h } from './dom'
import { toast } from './notify'
import { openSheet } from './sheet'
import './me-sheets.css'

const TEXT_MAX = 2000

/** What did not arrive, and had nobody in front of it any more. */
let unsent = ''
onWipe('feedback', () => {
  unsent = ''
})

/** `submit` says whether the cloud has the text. Closing the sheet, as the wipe does, leaves nothing else of it. */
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
  field.value = unsent
  unsent = ''
  const key = h('button', { class: 'cfmbtn cfmok', onclick: () => void send() }, t('feedback.submit'))
  const sheet = openSheet(
    { id: 'feedback', label: title },
    h('h2', { class: 'cdphead' }, title),
    field,
    h(
      'div',
      { class: 'cfmacts' },
      h('button', { class: 'cfmbtn', onclick: () => sheet.close() }, t('common.cancel')),
      key,
    ),
  )

  async function send(): Promise<void> {
    const text = field.value.trim()
    if (!text) {
      toast(t('feedback.empty'))
      return field.focus()
    }
    const samePerson = watchIdentity()
    key.disabled = true
    const sent = await submit(text).catch(() => false)
    key.disabled = false
    if (!samePerson()) return
    toast(t(sent ? 'feedback.sent' : 'feedback.failed'))
    if (sent) sheet.close()
    else if (!field.isConnected) unsent = text
  }
}
