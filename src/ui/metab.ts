/** The "Me" tab's door. The settings page behind it is built when first shown. */

import { t } from '@/i18n'
import { reloadPage } from '@/net/reload'
import { mayFail } from '@/util/attempt'
import { within } from '@/util/wait'
import { h } from './dom'
import { sayLoading } from './notify'
import type { SettingsDeps, SettingsPage } from './settings-page'
import { currentTab } from './tabnav'

/** Longer than a system takes to list its microphones. */
const ROWS_MS = 1000
/** Code may neither come nor fail. */
const CODE_MS = 15_000

let pane: HTMLElement
let deps: SettingsDeps
let showing = false
let page: SettingsPage | undefined
/** Settled when the page knows its rows: none may join in sight, under a finger on its way. */
let rowsKnown: Promise<unknown> = Promise.resolve()

export function initMeTab(paneEl: HTMLElement, record: SettingsDeps): void {
  pane = paneEl
  deps = record
  new MutationObserver(onTabChange).observe(document.body, { attributeFilter: ['data-tab'] })
}

/** Brings the page in step with the account and its computers; one that did not come gets another try. */
export function syncMeTab(): void {
  if (page) page.draw()
  else void showSettings()
}

function onTabChange(): void {
  const showedBefore = showing
  showing = currentTab() === 'me'
  if (!showing || showedBefore) return
  rowsKnown = deps.onSettings()
  syncMeTab()
}

async function showSettings(): Promise<void> {
  if (page || currentTab() !== 'me') return
  const loaded = sayLoading()
  const code = mayFail('metab', () => import('./settings-page'))
  const [room] = await Promise.all([within(CODE_MS, code, undefined), within(CODE_MS, deps.fetchSwitcher(), undefined)])
  await within(ROWS_MS, rowsKnown, undefined)
  loaded()
  const notice = pane.querySelector('.setpg-failed')
  if (room) {
    notice?.remove()
    page ??= room.buildSettingsPage(pane, deps)
  } else if (!notice) {
    // A new release may have taken the old file away. Then only a reload helps, and without it nobody could sign out.
    const reload = h('button', { class: 'authbtn', onclick: () => void reloadPage() }, t('auth.btn.retry'))
    pane.append(h('div', { class: 'setpg-failed' }, h('p', { role: 'alert' }, t('auth.err.network')), reload))
  }
}
