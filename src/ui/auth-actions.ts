/** The gate's actions that leave the session alone: resend the code, ask for a reset link, go to Google. */

import { t } from '@/i18n'
import { type AuthReply, authPost, authPostAs } from '@/net/auth-api'
import { apiBase } from '@/net/backend'
import { markGoogleStart } from '@/net/sign-in-marks'
import { httpWebPage } from '@/net/url'
import { authMsg, authView } from './auth-gate'
import { authViews } from './auth-views'
import { showVerifyExit } from './verify-exit'

const RESEND_LOCK_MS = 3000

let getEmail = () => ''
let getVerifyToken = () => ''

export function initAuthActions(getAcctEmail: () => string, getVerifyOnlyToken: () => string): void {
  getEmail = getAcctEmail
  getVerifyToken = getVerifyOnlyToken
}

/** Null when no answer came. The key for another code rests until a little after it. */
export async function requestCode(): Promise<AuthReply | null> {
  const { resend } = authViews().verify
  resend.disabled = true
  const token = getVerifyToken()
  const request = token ? authPostAs('/auth/resend-code', {}, token) : authPost('/auth/resend-code', {}, true)
  const reply = await request.catch(() => null)
  setTimeout(() => {
    resend.disabled = false
  }, RESEND_LOCK_MS)
  return reply
}

export async function doResend(): Promise<void> {
  const reply = await requestCode()
  if (!reply) authMsg(t('auth.err.network'), 'err')
  else if (!reply.j.ok) authMsg(t('auth.err.generic'), 'err')
  else if (showVerifyExit(reply.j.emailSent)) authMsg(t('auth.verify.notsent', { email: getEmail() }), 'err')
  else {
    authMsg(t('auth.verify.resent'), 'ok')
    if (authView === 'authVerify') authViews().verify.sub.textContent = t('auth.verify.sub', { email: getEmail() })
  }
}

export async function doRequestReset(): Promise<void> {
  const { email: field, submit } = authViews().reset
  const email = field.value.trim()
  if (!email) return authMsg(t('auth.err.bad_email'), 'err')
  submit.disabled = true
  authMsg(t('auth.working'))
  const reply = await authPost('/auth/request-reset', { email }, false).catch(() => null)
  // The same words for every answer: the gate never tells whether an address is registered.
  if (reply) authMsg(t('auth.reset.sent'), 'ok')
  else authMsg(t('auth.err.network'), 'err')
  submit.disabled = false
}

export function doGoogle(): void {
  if (!httpWebPage()) return
  markGoogleStart()
  location.assign(`${apiBase()}/auth/google?redirect=${encodeURIComponent('/')}`)
}

/** Google allows no sign-in inside a web view, and one finished in an outside browser cannot come back to a shell. */
export function dropGoogleOnNative(): void {
  if (httpWebPage()) return
  const { divider, google } = authViews().main
  divider.remove()
  google.remove()
}
