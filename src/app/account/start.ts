/** The account's steps of the start, in the order in which the boot takes them (`enforceDataOwner` is the third). */

import { backendToken, readBackendAgain } from '@/net/backend'
import {
  dropFragment,
  giveUpGoogle,
  isSessionAlive,
  markSessionAlive,
  reloadWithout,
  takeCarriedToken,
  takeGoogleMark,
  takeSignedInMark,
  tokenInFragment,
} from '@/net/sign-in-marks'
import { local } from '@/net/storage'
import { joinTabs, otherTabLives } from '@/net/tabs'
import { isAuthGateOpen } from '@/ui/auth-gate'
import { withRoom } from '@/ui/lazy'
import { attemptAsync } from '@/util/attempt'
import { asRecord, asText } from '@/util/read'
import { enforceLoginGate } from './login-gate'
import { dropAllTokens, isRemember } from './remembered'
import { blankToken, keepSignedIn, refreshAccount, replaceToken, signInAs } from './session'
import { ACCT_HINT_KEY, isLocalMode, loginStands, VERIFIED_KEY } from './state'

const ASK_AGAIN_MS = 6 * 3_600_000

let backFromGoogle = false
/** A token that came in a link which nobody here asked for. */
let unaskedToken = ''

/** Without remember-me a session ends with its last tab. */
export async function enforceRememberOnBoot(): Promise<void> {
  if (!isRemember() && !isSessionAlive()) {
    // Of several tabs that a browser brings back, the first ends the session for all.
    if (await otherTabLives()) readBackendAgain()
    else endSession()
  }
  markSessionAlive()
  joinTabs()
}

function endSession(): void {
  // First, or the stored session would pass for another tab's as soon as this page lets go of the token.
  local.remove(ACCT_HINT_KEY)
  blankToken()
  dropAllTokens()
}

/** Adopts the token of a Google sign-in that was started in this browser. */
export async function captureHashToken(): Promise<void> {
  const arrived = tokenInFragment()
  dropFragment()
  // The start goes no further in this page.
  if (arrived && reloadWithout(arrived)) await new Promise(() => {})
  addEventListener('hashchange', onNewFragment)
  const token = arrived || takeCarriedToken()
  if (!token) giveUpGoogle()
  else if (takeGoogleMark(token)) backFromGoogle = (await attemptAsync('account', () => replaceToken(token))) === true
  else unaskedToken = token
}

/** A returning user counts as signed in until the service says otherwise. */
export function restoreAcctHint(): void {
  const email = asText(asRecord(local.getJson(ACCT_HINT_KEY)).email)
  const verified = local.getJson(VERIFIED_KEY)
  if (email && backendToken() && !isLocalMode())
    signInAs({ email, verified: typeof verified === 'boolean' ? verified : null })
}

/** Decides the gate on what the device knows, and again when the service has answered. */
export function settleLoginGate(): void {
  // The form must not flash over a sign-in that has just succeeded.
  if (!takeSignedInMark() && !backFromGoogle) enforceLoginGate()
  if (unaskedToken) askBeforeAdopting(unaskedToken)
  unaskedToken = ''
  const wasIn = loginStands()
  void refreshAccount().then((samePerson) => {
    // A slow answer that changes nothing leaves the gate alone: somebody may be typing in it.
    const changed = loginStands() !== wasIn || !(wasIn || isAuthGateOpen())
    if (samePerson && changed) enforceLoginGate()
  })
  setInterval(() => void keepSignedIn(), ASK_AGAIN_MS)
}

/** A link that is opened in a running tab loads nothing. */
function onNewFragment(): void {
  const token = tokenInFragment()
  if (!token) return
  dropFragment()
  askBeforeAdopting(token)
}

function askBeforeAdopting(token: string): void {
  const whenever = () => true
  withRoom(import('./adopt'), (room) => void room.askBeforeAdopting(token), whenever)
}
