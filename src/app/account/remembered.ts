/** The device's remembered accounts as the session sees them, and the remember-me choice that governs them. */

import {
  clearAccountToken,
  clearAllTokens,
  forgetAccount,
  matchesWho,
  type RememberedAccount,
  readAccounts,
  type Who,
} from '@/net/account-store'
import { backendToken } from '@/net/backend'
import { local } from '@/net/storage'
import { tokenIdentity } from '@/util/token-identity'
import { ACCT, isLocalMode, isLoggedIn, renderAccount } from './state'

const REMEMBER_KEY = 'ew_remember'

export function isRemember(): boolean {
  return local.get(REMEMBER_KEY) !== '0'
}

/** Stored at once, so that it also governs a Google return. The running session stays until the next cold start. */
export function setRemember(on: boolean): void {
  local.set(REMEMBER_KEY, on ? '1' : '0')
  if (!on) dropAllTokens()
}

export function hasRemembered(): boolean {
  return !isLocalMode() && readAccounts().length > 0
}

/** Everybody but the person who is signed in. */
export function otherAccounts(): RememberedAccount[] {
  const current = isLoggedIn() ? leaving() : {}
  return readAccounts().filter((row) => !matchesWho(row, current))
}

/** Names the current account. Ask before the wipe, which forgets the address. */
export function leaving(): Who {
  const token = backendToken()
  const row = readAccounts().find((known) => matchesWho(known, { token, email: ACCT.email }))
  return { uid: row?.uid || tokenIdentity(token), email: ACCT.email || row?.email, token }
}

export function forget(who: Who): void {
  forgetAccount(who)
  renderAccount()
}

/** The address stays; its row will ask for the password. */
export function dropToken(who: Who): void {
  clearAccountToken(who)
  renderAccount()
}

export function dropAllTokens(): void {
  clearAllTokens()
  renderAccount()
}
