/** The gate's main form: sign in, or sign up. */

import { t } from '@/i18n'
import { type AuthReply, authPost } from '@/net/auth-api'
import { authErr } from '@/net/auth-err'
import { authMsg, emptyAuthFields, openAuthGate } from '@/ui/auth-gate'
import { authViews, keyed } from '@/ui/auth-views'
import { PASSWORD_MIN } from '@/util/credentials'
import { watchIdentity } from '@/util/identity'
import { asText } from '@/util/read'
import { authOnSession } from './session'
import { ACCT, beginTransition, deps, setPendingVerify } from './state'
import { openVerify, openVerifyWithNewCode } from './verify'

export type FormMode = typeof ACCT.mode

const MODES = {
  login: { sub: 'auth.login.sub', submit: 'auth.btn.login', toggle: 'auth.to_signup', fill: 'current-password' },
  signup: { sub: 'auth.signup.sub', submit: 'auth.btn.signup', toggle: 'auth.to_login', fill: 'new-password' },
} as const

/** Only the reply to the latest submission is used, and none once the person has gone back. */
let submissions = 0

export function authSetMode(mode: FormMode): void {
  const { sub, main } = authViews()
  const texts = MODES[mode]
  ACCT.mode = mode
  keyed(sub, texts.sub)
  keyed(main.submit, texts.submit)
  keyed(main.toggle, texts.toggle)
  main.password.autocomplete = texts.fill
  authMsg('')
}

export function openEmptyForm(mode: FormMode): void {
  authSetMode(mode)
  emptyAuthFields()
  openAuthGate('authMain')
}

/** For somebody of whom only the password is missing. */
export function askForPassword(email: string): void {
  const { main } = authViews()
  openEmptyForm('login')
  main.email.value = email
  main.password.focus()
  authMsg(t(deps.NCI.formFills() ? 'acct.switch.relogin' : 'acct.switch.relogin_full', { email }))
}

/** Whoever goes back stays who they are, however late the answer comes. */
export function callOffSignIn(): void {
  submissions++
  setPendingVerify(null)
  authViews().main.submit.disabled = false
}

export async function doAuthSubmit(): Promise<void> {
  const { main } = authViews()
  const { mode } = ACCT
  const email = main.email.value.trim()
  const password = main.password.value
  if (!email) return authMsg(t('auth.err.bad_email'), 'err')
  if (mode === 'signup' && password.length < PASSWORD_MIN) return authMsg(t('auth.err.weak_password'), 'err')

  const mine = ++submissions
  const samePerson = watchIdentity()
  const stillWanted = () => mine === submissions
  const isCurrent = () => stillWanted() && samePerson()
  setPendingVerify(null)
  // An earlier sign-in that still waits for the audio to stop must not overtake this one.
  beginTransition()
  main.submit.disabled = true
  authMsg(t('auth.working'))

  const body = { email, password, clientCaps: ['verify_only'] }
  const reply = await authPost(`/auth/${mode}`, body, false).catch(() => null)
  if (!isCurrent()) return
  if (reply) {
    const failure = await enterWith(reply, email, mode, stillWanted)
    if (failure && isCurrent()) authMsg(failure, 'err')
  } else {
    authMsg(t('auth.err.network'), 'err')
    keyed(main.submit, 'auth.btn.retry')
  }
  if (isCurrent()) main.submit.disabled = false
}

/** Goes where the reply leads, or gives the words for why it leads nowhere. */
async function enterWith(
  { status, j }: AuthReply,
  typedEmail: string,
  mode: FormMode,
  stillWanted: () => boolean,
): Promise<string | undefined> {
  const token = asText(j.token)
  const email = asText(j.email) || typedEmail
  const mustVerify = j.error === 'verify_required'
  if (!token || !(j.ok || mustVerify)) return authErr(status === 429 ? 'rate' : asText(j.error))

  if (mustVerify || j.verifyOnly === true) {
    openVerify(email, j.emailSent, { token, email })
    return
  }
  const verified = j.verified === true
  const asksForCode = mode === 'signup' || !verified
  const account = { email, verified }
  const committed = await authOnSession(token, { account, keepGate: asksForCode, stillWanted })
  if (!committed) return t('err.not_connected_send')
  if (mode === 'login' && !verified && j.emailSent === undefined) void openVerifyWithNewCode(email)
  else if (asksForCode) openVerify(email, j.emailSent)
}
