/** The gate's verify view: the code from the mail, for a signed-in account or for a verify-only token. */

import { type MessageKey, t } from '@/i18n'
import { type AuthReply, authPost, authPostAs } from '@/net/auth-api'
import { authErr } from '@/net/auth-err'
import { requestCode } from '@/ui/auth-actions'
import { authMsg, authView, openAuthGate } from '@/ui/auth-gate'
import { authLink, authViews } from '@/ui/auth-views'
import { byId } from '@/ui/dom'
import { showVerifyExit } from '@/ui/verify-exit'
import { CODE_DIGITS, codeDigits } from '@/util/credentials'
import { watchIdentity } from '@/util/identity'
import { armPending } from '@/util/pending'
import { asText } from '@/util/read'
import { enforceLoginGate } from './login-gate'
import { authOnSession, keepSignedIn, refreshAccount } from './session'
import { askForPassword, type FormMode, openEmptyForm } from './sign-in'
import { ACCT, deps, pendingVerify, setAccount, setPendingVerify, type VerifyOnly } from './state'

/** Long enough to read that it worked. */
const DONE_SHOWN_MS = 900

/** `emailSent` as the service gave it: only false means that the mail did not go out. */
export function openVerify(email: string, emailSent?: unknown, holder: VerifyOnly | null = null): void {
  const { code } = authViews().verify
  hold(holder)
  openAuthGate('authVerify')
  const notSent = showVerifyExit(emailSent, useOtherEmail)
  describe(notSent ? 'auth.verify.notsent' : 'auth.verify.sub', email)
  code.value = ''
  code.focus()
}

/** Sends no code: a new one would void the one that the user may already have. */
export async function resumeVerify(email: string, holder: VerifyOnly | null = null): Promise<void> {
  openVerify(email, undefined, holder)
  describe('auth.verify.latest', email)
  if (!holder && (await isVerifiedByNow())) welcome()
}

/** For a sign-in that brought no code with it: the one from the sign-up has expired long ago. */
export async function openVerifyWithNewCode(email: string): Promise<void> {
  openVerify(email)
  describe('auth.working')
  const samePerson = watchIdentity()
  const reply = await requestCode()
  if (!samePerson() || authView !== 'authVerify') return
  // 429: one went out a moment ago, and stays valid.
  const sent = reply?.status === 429 || (reply?.j.ok === true && reply.j.emailSent !== false)
  showVerifyExit(reply?.j.emailSent)
  describe(sent ? 'auth.verify.sub' : 'auth.verify.notsent', email)
}

export async function doVerify(): Promise<void> {
  const { code: field, submit } = authViews().verify
  const code = codeDigits(field.value)
  if (code.length < CODE_DIGITS) return authMsg(t('auth.err.bad_code'), 'err')

  // A holder's request is tied to the holder, not to the person: a wipe often runs just before it.
  const holder = pendingVerify
  const samePerson = watchIdentity()
  const isCurrent = holder ? () => pendingVerify === holder : samePerson
  submit.disabled = true
  authMsg(t('auth.working'))

  const request = holder ? authPostAs('/auth/verify', { code }, holder.token) : authPost('/auth/verify', { code }, true)
  const reply = await request.catch(() => null)
  if (isCurrent()) await showOutcome(reply, holder)
  if (holder || samePerson()) submit.disabled = false
}

export function enterApp(): void {
  enforceLoginGate()
  deps.firstDayAutoOpen()
}

export function leaveVerify(mode: FormMode): void {
  hold(null)
  openEmptyForm(mode)
}

function useOtherEmail(): void {
  leaveVerify('signup')
  authViews().main.email.focus()
}

async function showOutcome(reply: AuthReply | null, holder: VerifyOnly | null): Promise<void> {
  if (!reply) return authMsg(t('auth.err.network'), 'err')
  const { status, j } = reply
  if (!j.ok || !j.verified) {
    const samePerson = watchIdentity()
    if (!holder && (await isVerifiedByNow())) return welcome()
    if (!samePerson()) return
    // A host that fails in the service's place has not looked at the code.
    const unnamed = status < 500 ? 'bad_code' : 'network'
    authMsg(authErr(status === 429 ? 'rate' : asText(j.error) || unnamed, j), 'err')
    if (holder) offerSignIn(holder.email)
    // After an expired code the service sends a new one at once, and that mail can fail too.
    if (j.emailSent === false) showVerifyExit(false)
    return
  }

  const account = { email: holder?.email ?? ACCT.email, verified: true }
  if (holder) {
    hold(null)
    const committed = await authOnSession(asText(j.token) || holder.token, { account, keepGate: true })
    if (!committed) return authMsg(t('err.not_connected_send'), 'err')
  } else {
    setAccount(account)
  }
  welcome()
}

/** The code may have been entered in another tab, or on another device. */
export async function noticeVerified(): Promise<void> {
  if (ACCT.verified !== false) return
  const samePerson = watchIdentity()
  await keepSignedIn()
  if (samePerson() && ACCT.verified && !pendingVerify) welcome()
}

/** A code that was used on another device is refused on this one. */
async function isVerifiedByNow(): Promise<boolean> {
  return (await refreshAccount()) && ACCT.verified === true
}

/** The same for a verify-only token, which may not ask whether the address is verified by now. */
function offerSignIn(email: string): void {
  const key = authLink('authVerifySignIn', 'auth.verify.already')
  key.onclick = () => {
    hold(null)
    askForPassword(email)
  }
  byId('authMsg').append(' ', key)
}

function welcome(): void {
  if (authView !== 'authVerify') return
  authMsg(t('auth.verify.done'), 'ok')
  // Whoever did not wait may be signing in to another account by now.
  armPending('verified', DONE_SHOWN_MS, () => authView === 'authVerify' && enterApp())
}

function describe(key: MessageKey, email = ''): void {
  authViews().verify.sub.textContent = t(key, { email })
}

/** A verify-only token opens nothing, so it has no "later"; its way out is another account. */
function hold(holder: VerifyOnly | null): void {
  const { later, other } = authViews().verify
  setPendingVerify(holder)
  later.hidden = holder !== null
  other.hidden = holder === null
}
