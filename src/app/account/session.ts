/**
 * Signing in and out. Both take the same road, in this order: the leaving person's uploads, push and audio are
 * proven stopped, their socket is closed, the wipe runs, and only then does the token change.
 */

import { t } from '@/i18n'
import { rememberAccount, renewedToken } from '@/net/account-store'
import { authPost } from '@/net/auth-api'
import { backendToken, getBackend, saveBackend } from '@/net/backend'
import { dropGoogleMark } from '@/net/sign-in-marks'
import { clearPendingByo, disconnect, forceReconnect } from '@/net/ws'
import { announce } from '@/ui/announce'
import { goToList } from '@/ui/tabnav'
import { attempt, attemptAsync, mayFail } from '@/util/attempt'
import { withCloudToken } from '@/util/cloud-token'
import { watchIdentity } from '@/util/identity'
import { armPending, clearPending } from '@/util/pending'
import { asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { sleep } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { enforceLoginGate } from './login-gate'
import { claimLocalData } from './owner'
import { forget, isRemember, leaving } from './remembered'
import {
  type Account,
  beginTransition,
  deps,
  isLocalMode,
  isLoggedIn,
  loginStands,
  renderAccount,
  setAccount,
} from './state'

interface CommitOptions {
  /** Who it is, when the caller knows. Otherwise the service is asked before the gate is decided. */
  account?: Account
  keepGate?: boolean
  /** Asked after the waits, as the last thing before the token is written. */
  stillWanted?: () => boolean
}

const REFUSED = 401
const ASK_AGAIN_MS = 2000
const ASK_AGAIN_MAX_MS = 60_000
const LOGOUT_ARMED_MS = 3500
/** Updates are not downloaded while the gate is open; this long after a sign-in the check catches up. */
const UPDATE_CHECK_MS = 3000

/** The label of the sign-out key while it waits for its second tap. */
let armedLabel: HTMLElement | null = null
let quietingDown = 0

/** Makes `token` the running session. False when the old audio would not stop or a later change took over. */
export async function authOnSession(token: string, { account, keepGate, stillWanted }: CommitOptions = {}) {
  const callGoesOn = deps.NVC.acceptsCredential(token)
  return replaceToken(token, stillWanted, () => {
    if (account) signInAs(account)
    reconnect()
    if (callGoesOn) attempt('account', deps.NVC.updateCredential)
    setTimeout(() => void mayFail('update', () => window.otaCheck?.(false)), UPDATE_CHECK_MS)
    const refreshed = refreshAccount()
    if (keepGate) return
    if (account) enforceLoginGate()
    else void refreshed.then((answered) => answered && enforceLoginGate())
  })
}

/** Stores `token`, behind the identity boundary when it is another person's. `then` follows without a pause. */
export async function replaceToken(token: string, stillWanted = () => true, then?: () => void): Promise<boolean> {
  const isLatest = beginTransition()
  const uid = tokenIdentity(token)
  const personChanges = !uid || uid !== tokenIdentity(backendToken())
  if (personChanges && !(await quietDown())) return false
  if (!isLatest() || !stillWanted()) return false
  if (personChanges) disconnectAndWipe()
  dropGoogleMark()
  storeToken(token)
  then?.()
  return true
}

/** False when the audio would not stop or a later change took over: the account then stays signed in. */
export async function doLogout(): Promise<boolean> {
  const who = leaving()
  const isLatest = beginTransition()
  if (!(await quietDown()) || !isLatest()) return false
  forget(who)
  disconnectAndWipe()
  blankToken()
  reconnect()
  // Whoever signs in next starts on the list, not on the settings that this person left by.
  goToList()
  enforceLoginGate()
  return true
}

/** The person is still signed in, but on the way out: nothing new may be set up in their name. */
export function isLeaving(): boolean {
  return quietingDown > 0
}

/** Two taps, because the system's own confirm dialog is not reliable in the shells' web views. */
export function onLogoutClick(label: HTMLElement): void {
  if (armedLabel) {
    disarmLogout()
    void doLogout()
    return
  }
  armedLabel = label
  relabel(label, 'auth.logout.again')
  announce(t('auth.logout.again'))
  armPending('logout', LOGOUT_ARMED_MS, disarmLogout)
}

function disarmLogout(): void {
  clearPending('logout')
  if (armedLabel) relabel(armedLabel, 'auth.logout')
  armedLabel = null
}
onWipe('armed sign-out', disarmLogout)

/**
 * Asks the service who is signed in, and again while it does not say so and nobody is known to be. For a returning user
 * a missing answer changes nothing, so they stay in during an outage; an expired token is caught by the socket.
 * False when the person changed meanwhile.
 */
export async function refreshAccount(): Promise<boolean> {
  const samePerson = watchIdentity()
  for (
    let pauseMs = ASK_AGAIN_MS;
    !(await askWhoIsHere(samePerson));
    pauseMs = Math.min(2 * pauseMs, ASK_AGAIN_MAX_MS)
  ) {
    if (isLoggedIn() || !samePerson()) break
    await sleep(pauseMs)
  }
  return samePerson()
}

/**
 * The service renews a token only for those who ask, and a page that is never loaded anew would outlive its own. So it
 * asks after each loss of the line, and now and then on a line that holds.
 */
export async function keepSignedIn(): Promise<void> {
  if (isLoggedIn() && (await refreshAccount()) && !loginStands()) enforceLoginGate()
}

/** False when there is no token yet, or when the service said nothing about it. */
async function askWhoIsHere(samePerson: () => boolean): Promise<boolean> {
  const asked = backendToken()
  if (isLocalMode()) return true
  if (!asked) return false
  const reply = await authPost('/auth/me', {}, true).catch(() => null)
  const me = reply?.j
  if (!samePerson()) return true
  if (!me?.ok) return reply?.status === REFUSED

  const email = asText(me.email)
  const account = me.anonymous || !email ? null : { email, verified: me.verified === true }
  if (backendToken() === asked && !isLocalMode()) {
    // The open socket stays: the old token is good until it expires.
    const renewed = renewedToken(me, asked)
    if (renewed) storeToken(renewed)
    if (account && isRemember()) rememberAccount({ uid: asText(me.uid), email, token: renewed || asked })
  }
  if (account) signInAs(account)
  // Where nobody was signed in, a stored hint is another tab's.
  else if (isLoggedIn()) setAccount(null)
  return true
}

export function signInAs(account: Account): void {
  claimLocalData()
  setAccount(account)
}

/** The next connection fetches an anonymous token. */
export function blankToken(): void {
  if (backendToken()) saveBackend({ mode: 'cloud', ...getBackend(), token: '' })
  renderAccount()
}

/** Push and audio stop side by side, so that waiting for the service never keeps a microphone open. */
async function quietDown(): Promise<boolean> {
  quietingDown++
  attempt('account', deps.clearStaged)
  const pushGone = deps.unsubscribePushForIdentityBoundary()
  clearPendingByo()
  const quiet = (await attemptAsync('account', deps.stopAudioForIdentityBoundary)) === true
  if (quiet) await pushGone
  quietingDown--
  return quiet
}

/** The socket goes first: a late frame of the old account must find no way in. */
function disconnectAndWipe(): void {
  disconnect()
  deps.resetLocalHistoryForIdentitySwitch()
}

function storeToken(token: string): void {
  saveBackend(withCloudToken(getBackend() ?? { mode: 'cloud' }, token))
}

function reconnect(): void {
  deps.setActive(true)
  forceReconnect({ resetAuth: true })
}

function relabel(label: HTMLElement, key: 'auth.logout' | 'auth.logout.again'): void {
  label.dataset.i18n = key
  label.textContent = t(key)
}
