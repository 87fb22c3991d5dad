/** A page that slides in over the settings, with a head of its own. It leaves with the "Me" tab. */

import './sub-page.css'
import { type MessageKey, t } from '@/i18n'
import { holdDialog } from './dialog'
import { h } from './dom'
import { icon } from './icon'
import { currentTab } from './tabnav'

/** Gives the operation that closes it. `onClose` runs once, however it went. */
export function openSubPage(id: string, title: MessageKey, content: HTMLElement, onClose: () => void): () => void {
  const backKey = { class: 'iconbtn setpg-back', 'data-autofocus': true, 'data-i18n-aria': 'common.back' }
  const head = h(
    'div',
    { class: 'setpg-head' },
    h('button', { ...backKey, 'aria-label': t('common.back'), onclick: close }, icon('chevron-left', 'flip')),
    h('h1', { id: `${id}-title`, class: 'setpg-htitle', 'data-i18n': title }, t(title)),
  )
  const named = { role: 'dialog', 'aria-labelledby': `${id}-title` }
  const page = h('section', { id, class: 'setpg-sub', ...named }, head, h('div', { class: 'setpg-sub-body' }, content))
  const tabWatch = new MutationObserver(() => currentTab() !== 'me' && close())

  document.body.append(page)
  tabWatch.observe(document.body, { attributeFilter: ['data-tab'] })
  const release = holdDialog(page, close)
  return close

  function close(): void {
    if (!page.isConnected) return
    tabWatch.disconnect()
    page.remove()
    onClose()
    // Last: the focus can only return to what is in sight again.
    release()
  }
}
