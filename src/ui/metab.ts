/** The "Me" tab's door. The settings page behind it is fetched while the browser is idle, and built when first shown. */

import { t } from '@/i18n'
import { attemptAsync } from '@/util/attempt'
import { h } from './dom'
import type { SettingsDeps, SettingsPage } from './settings-page'
import { currentTab } from './tabnav'

interface MeTabDeps extends SettingsDeps {
  /** The account switcher is a room of its own, which the page needs as soon as it shows. */
  prefetchSwitcher(): Promise<unknown>
}

/** Stands in for "when idle" where the browser cannot say, and bounds the wait where it can. */
const PREFETCH_MS = 2000

let pane: HTMLElement
let deps: MeTabDeps
let room: Promise<typeof import('./settings-page')> | undefined
let page: SettingsPage | undefined

export function initMeTab(paneEl: HTMLElement, record: MeTabDeps): void {
  pane = paneEl
  deps = record
  new MutationObserver(() => void showSettings()).observe(document.body, { attributeFilter: ['data-tab'] })
  if ('requestIdleCallback' in window) requestIdleCallback(prefetch, { timeout: PREFETCH_MS })
  else setTimeout(prefetch, PREFETCH_MS)
}

/** Brings the page in step with the account and its computers. Before its first showing there is nothing to do. */
export function syncMeTab(): void {
  page?.draw()
}

function prefetch(): void {
  if (!navigator.onLine) return
  void fetchRoom()
  void attemptAsync('metab', deps.prefetchSwitcher)
}

async function showSettings(): Promise<void> {
  if (page || currentTab() !== 'me') return
  const fetched = await fetchRoom()
  pane.querySelector('.setpg-failed')?.remove()
  if (fetched) page ??= fetched.buildSettingsPage(pane, deps)
  else pane.append(h('button', { class: 'setpg-failed', onclick: () => void showSettings() }, t('auth.err.network')))
}

async function fetchRoom() {
  room ??= import('./settings-page')
  const fetched = await attemptAsync('metab', () => room)
  if (!fetched) room = undefined
  return fetched
}
