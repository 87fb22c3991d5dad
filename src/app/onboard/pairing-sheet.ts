/** How to connect a computer, in three steps. The dashboard turns its status line into the good news. */

import { applyI18nDom } from '@/i18n/dom'
import { holdDialog } from '@/ui/dialog'
import { h } from '@/ui/dom'
import { icon } from '@/ui/icon'
import './pairing-sheet.css'

const STEPS = ['pair.step1', 'pair.step2', 'pair.step3']

/** Returns the operation that closes it. */
export function openPairingSheet(): () => void {
  const view = h(
    'div',
    { id: 'ob_pair' },
    h('div', { class: 'obpicture', 'aria-hidden': 'true' }, icon('smartphone'), h('i'), icon('monitor')),
    h('h1', { id: 'ob_title', 'data-i18n': 'newagent.title' }),
    h('ol', null, ...STEPS.map((key) => h('li', { 'data-i18n-html': key }))),
    h('p', { id: 'ob_pairstat', role: 'status', 'data-i18n': 'pair.testing' }),
    h('button', { id: 'ob_pair_done', class: 'obbtn primary', 'data-i18n': 'pair.done', onclick: close }),
    h('button', { id: 'ob_cancel', class: 'obbtn', 'data-i18n': 'common.cancel', onclick: close }),
  )
  const sheet = h(
    'div',
    { id: 'onboard', class: 'open hascancel', role: 'dialog', 'aria-labelledby': 'ob_title' },
    view,
  )
  applyI18nDom(sheet)
  document.body.append(sheet)
  const release = holdDialog(sheet, close)
  return close

  function close(): void {
    sheet.remove()
    release()
  }
}
