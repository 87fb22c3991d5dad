/** The account record, and the little that all rooms of the account block share. */

import { getBackend } from '@/net/backend'
import { local } from '@/net/storage'
import { attempt } from '@/util/attempt'
import { onWipe } from '@/util/wipe'

export interface AccountDeps {
  setActive(wanted: boolean): void
  enforceConsentGate(): void
  clearStaged(): void
  /** True when microphone and playback are proven to have stopped. */
  stopAudioForIdentityBoundary(): Promise<boolean>
  unsubscribePushForIdentityBoundary(): Promise<void>
  /** The identity wipe. */
  resetLocalHistoryForIdentitySwitch(): void
  /** The session on this device is no longer this page's. */
  yieldToOtherTab(): void
  firstDayAutoOpen(): void
  NVC: { acceptsCredential(token: string): boolean; updateCredential(): void }
  NCI: { formFills(): boolean }
}

export interface Account {
  email: string
  /** Null until the service has said. */
  verified: boolean | null
}

/** A token that opens nothing but verification. It lives in memory only, and outlasts the identity wipe. */
export interface VerifyOnly {
  token: string
  email: string
}

/** Holds the address of whoever is signed in, so that the next start shows no flash of the gate. */
export const ACCT_HINT_KEY = 'ew_acct'

/** What the service last said of it, for starts on which it has not answered yet. */
export const VERIFIED_KEY = 'ew_verified'

export const ACCT: Account & { anonymous: boolean; mode: 'login' | 'signup' } = {
  email: '',
  verified: false,
  anonymous: true,
  mode: 'login',
}

export let deps: AccountDeps
export let pendingVerify: VerifyOnly | null = null

const hooks: (() => void)[] = []
let transition = 0

export function setAccountDeps(given: AccountDeps): void {
  deps = given
}

export function isLoggedIn(): boolean {
  return !ACCT.anonymous && ACCT.email !== ''
}

/** The user's own endpoint knows no accounts. */
export function isLocalMode(): boolean {
  return getBackend()?.mode === 'local'
}

/** Whether this page may show and send a person's content. Asking opens nothing. */
export function loginStands(): boolean {
  return isLoggedIn() || isLocalMode()
}

/** Null: nobody is signed in. */
export function setAccount(account: Account | null): void {
  ACCT.email = account?.email ?? ''
  ACCT.verified = account ? account.verified : false
  ACCT.anonymous = !account
  if (isLoggedIn()) local.setJson(ACCT_HINT_KEY, { email: ACCT.email })
  else local.remove(ACCT_HINT_KEY)
  if (account?.verified != null) local.setJson(VERIFIED_KEY, account.verified)
  renderAccount()
}
onWipe('sign-in gate and account', () => setAccount(null))

export function setPendingVerify(holder: VerifyOnly | null): void {
  pendingVerify = holder
}

/** `hook` runs after every change of the account, of the remembered accounts and of consent. */
export function onAccountChange(hook: () => void): void {
  hooks.push(hook)
}

export function renderAccount(): void {
  for (const hook of hooks) attempt('account', hook)
}

/** Announces a change of identity. The last one to begin wins: the result tells whether that is still this one. */
export function beginTransition(): () => boolean {
  transition++
  return watchTransition()
}

/** The result is true until a change of identity begins. */
export function watchTransition(): () => boolean {
  const started = transition
  return () => started === transition
}
