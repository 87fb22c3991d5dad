/**
 * What the cloud assistant runs on: the included quota, or a provider with the person's own key. Behind this door:
 *
 * - `offers`      what the dashboard says: providers, their models, and the record of the key
 * - `connection`  connecting, switching and leaving, and what the cloud answered
 * - `group`       the two options of the settings' "Usage source"
 * - `form`        provider, model and key
 */

import { noteByoForgetDash, noteByoForgetKept } from '@/ui/byo-forget'
import { initByoQuick } from '@/ui/byo-quick'
import { syncMeTab } from '@/ui/metab'
import { setError } from '@/ui/notify'
import { openSubPage } from '@/ui/sub-page'
import { onWipe } from '@/util/wipe'
import type { Dashboard, Down } from '@/wire/types'
import { byo, byoSwitchTo, followByoKey, noteRefusal, onByoChange } from './byo-pick/connection'
import { createGroup } from './byo-pick/group'
import { byoModelLabel, getByoKey, initOffers, rememberByoProvs, usableModels } from './byo-pick/offers'

export { noteByoUsage } from './byo-pick/connection'

export interface ByoPickDeps {
  getDash(): Partial<Dashboard>
}

const KEPT_ERROR_MS = 8000

let renderByoQuick = () => {}
let page: { draw(): void; close(): void } | undefined

export function initByoPick({ getDash }: ByoPickDeps): void {
  initOffers(getDash)
  renderByoQuick = initByoQuick({
    getByoKey,
    getModels: usableModels,
    labelOf: byoModelLabel,
    pick: byoSwitchTo,
    getState: () => byo,
  })
  onByoChange(() => {
    renderByo()
    syncMeTab()
  })
}

export function openUsageSource(): void {
  if (page) return
  const group = createGroup()
  const close = openSubPage('setpg-quota-page', 'setpg.grp.quota', group.el, () => {
    page = undefined
    group.erase()
  })
  page = { draw: group.draw, close }
}

/** Touches only what changed, and never what the person is entering. */
export function renderByo(): void {
  renderByoQuick()
  page?.draw()
}

export function followByoDashboard(): void {
  rememberByoProvs()
  noteByoForgetDash(getByoKey())
  followByoKey()
  renderByo()
}

/** True when the error has been shown in full. */
export function byoErrorFrame({ where, msg = '' }: Down<'error'>): boolean {
  if (where === 'byo_key') noteRefusal(msg)
  if (where !== 'byo_key_kept' || !msg) return false
  noteByoForgetKept(msg)
  renderByo()
  setError(msg, KEPT_ERROR_MS)
  return true
}

onWipe('own-key fields and language list', () => {
  page?.close()
  renderByoQuick()
})
