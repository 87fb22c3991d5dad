/** The account's steps of the start, in the order in which the boot takes them (`enforceDataOwner` is the third). */

import { t } from '@/i18n'
import { backendToken } from '@/net/backend'
import {
  dropFragment,
  isSessionAlive,
  markSessionAlive,
  takeGoogleMark,
  takeSignedInMark,
  tokenInFragment,
} from '@/net/sign-in-marks'
import { local } from '@/net/storage'
import { isAuthGateOpen } from '@/ui/auth-gate'
import { uiConfirm } from '@/ui/confirm'
import { attemptAsync } from '@/util/attempt'
import { asRecord, asText } from '@/util/read'
import { enforceLoginGate } from './login-gate'
import { dropAllTokens, isRemember } from './remembered'
import { authOnSession, blankToken, refreshAccount, replaceToken, signInAs } from './session'
import { ACCT_HINT_KEY, isLocalMode, loginStands } from './state'

let backFromGoogle = false
/** A token that came in a link which nobody here asked for. */
let unaskedToken = ''

/** Without remember-me a session ends with its tab. */
export function enforceRememberOnBoot(): void {
  if (!isRemember() && !isSessionAlive()) {
    // First, or the stored session would pass for another tab's as soon as this page lets go of the token.
    local.remove(ACCT_HINT_KEY)
    blankToken()
    dropAllTokens()
  }
  markSessionAlive()
}

/** Adopts the token of a Google sign-in that was started in this browser. */
export async function captureHashToken(): Promise<void> {
  const token = tokenInFragment()
  dropFragment()
  if (!token) return
  if (takeGoogleMark()) backFromGoogle = (await attemptAsync('account', () => replaceToken(token))) === true
  else unaskedToken = token
}

/** A returning user counts as signed in until the service says otherwise. */
export function restoreAcctHint(): void {
  const email = asText(asRecord(local.getJson(ACCT_HINT_KEY)).email)
  if (email && backendToken() && !isLocalMode()) signInAs({ email, verified: null })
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
}

function askBeforeAdopting(token: string): void {
  uiConfirm({ title: t('acct.switch.title'), okLabel: t('auth.btn.login'), onOk: () => void authOnSession(token) })
}
