/** The remembered accounts on screen: in the settings, in the gate's pick view, and the way back from its form. */

import { drawAccountRows, type RowActions } from '@/ui/account-rows'
import { type AuthView, authView, closeAuthGate, emptyAuthFields, openAuthGate } from '@/ui/auth-gate'
import { authViews, keyed } from '@/ui/auth-views'
import { h } from '@/ui/dom'
import { icon } from '@/ui/icon'
import { hearOnceRead } from '@/ui/unasked'
import { hasRemembered, otherAccounts } from './remembered'
import { callOffSignIn } from './sign-in'
import { isLocalMode, isLoggedIn } from './state'
import { forgetOnDevice, switchTo, useAnotherAccount } from './switch'

const ROW_ACTIONS: RowActions = {
  pick: (account, key) => void switchTo(account, key),
  forget: (account) => forgetOnDevice(account),
}

let settings: { section: HTMLElement; list: HTMLElement } | undefined
let lastView: AuthView | null = null
let fillId = ''
let formsShown = 0

export function mountSwitcher(section: HTMLElement): void {
  const list = h('div', { id: 'acctSwitchList' })
  // The current account stays signed in; the form's Back key returns to it.
  const add = h(
    'button',
    { id: 'acctSwitchAdd', type: 'button', class: 'acct-main', onclick: useAnotherAccount },
    icon('plus'),
    keyed(h('span'), 'acct.switch.add'),
  )
  section.append(keyed(h('h3'), 'acct.switch.title'), list, add)
  settings = { section, list }
  renderAccountSwitch()
}

export function renderAccountSwitch(): void {
  const { main, pick } = authViews()
  const others = otherAccounts()
  if (settings) {
    settings.section.hidden = !isLoggedIn() || isLocalMode()
    drawAccountRows(settings.list, settings.section.hidden ? [] : others, ROW_ACTIONS)
  }
  main.backRow.hidden = !hasWayBack()
  drawAccountRows(pick.list, authView === 'authPick' ? others : [], ROW_ACTIONS)
  // It also comes when a session ends under somebody's hands.
  hearOnceRead(pick.list)
  if (authView === 'authPick' && others.length === 0) openAuthGate('authMain')
}

export function noteGateView(view: AuthView | null): void {
  if (view === 'authMain' && lastView !== view) fillId = `${Date.now().toString(36)}.${++formsShown}`
  lastView = view
  renderAccountSwitch()
}

export function gateBackable(): boolean {
  return authView !== null && authView !== 'authPick' && hasWayBack()
}

/** Back to the account that is still signed in, else to the pick view. False when there is neither. */
export function gateBack(): boolean {
  if (!gateBackable()) return false
  callOffSignIn()
  emptyAuthFields()
  if (isLoggedIn()) closeAuthGate()
  else openAuthGate('authPick')
  return true
}

/** The iPhone shell's own form lives as long as the app. When this changes it drops its password and takes the address. */
export function nativeFillId(): string {
  return fillId
}

export function nativeFillEmail(): string {
  return fillId && authViews().main.email.value.trim()
}

function hasWayBack(): boolean {
  return isLoggedIn() || hasRemembered()
}
