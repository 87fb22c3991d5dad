/** What the standalone pages do with a form that passed its checks: sign up, sign in, and both halves of a reset. */

import { byId, h } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { sleep } from '@/util/wait'
import { field, fieldErr, goNext, link, nextPath, queryValue, setMsg, showDone, withNext } from './page'
import { type Answer, addressOf, errText, isAnotherHere, post, storedTokenOf, storeToken, succeeded } from './service'
import { tt } from './texts'
import { enterVerify, mailWentOut, requestCode } from './verify'

const SEND_AGAIN_MS = 60_000
const PHONE = /iphone|ipad|ipod|android|mobile/i

export async function signUp(): Promise<void> {
  const answer = await postCredentials('/auth/signup')
  if (enterVerifyOnly(answer)) return
  if (answer && succeeded(answer)) {
    const token = asText(answer.j.token)
    storeToken(token)
    enterVerify(emailOf(answer), answer.j.emailSent !== false, storedTokenOf(tokenIdentity(token)))
  } else if (answer?.j.error === 'email_taken') {
    fieldErr('email', tt('emailTaken'), ' ', link(withNext('/login.html'), tt('tryLogin')))
  } else {
    setMsg(errText(answer))
  }
}

export async function signIn(): Promise<void> {
  const answer = await postCredentials('/auth/login')
  if (enterVerifyOnly(answer)) return
  if (!answer || !succeeded(answer)) return setMsg(errText(answer))
  const token = asText(answer.j.token)
  storeToken(token)
  if (answer.j.verified === true) return goNext('doneVerified')
  const mail = await requestCode(token)
  // 429: a code went out a moment ago, and stays valid.
  enterVerify(emailOf(answer), mail?.status === 429 || mailWentOut(mail), storedTokenOf(tokenIdentity(token)))
}

export async function requestReset(): Promise<void> {
  const email = typedEmail()
  const request = () => post('/auth/request-reset', { email })
  const answer = await request()
  if (answer?.status !== 200) return setMsg(errText(answer))

  const again = h('button', { id: 'resetAgain', type: 'button', class: 'authbtn outlined' }, tt('resetAgain'))
  again.onclick = () => void sendAgain(again, request)
  showDone('resetSent', again, h('p', { class: 'line' }, link('/login.html', tt('backLogin'))))
}

export async function setNewPassword(): Promise<void> {
  const answer = await post('/auth/reset', { token: queryValue('t'), password: field('pw').value })
  if (!succeeded(answer)) {
    setMsg(errText(answer))
    if (answer?.j.error === 'bad_token') offerNewReset()
    return
  }
  const token = asText(answer?.j.token)
  if (token && (await isAnotherHere(token))) return leaveSignedIn(await addressOf(token))
  storeToken(token)
  if (belongsInApp()) showDone('doneResetApp')
  else if (token) goNext('doneReset')
  else showDone('doneResetLogin', signInKey())
}

/** A stranger may have sent the link. It changes their password, and not who is signed in here; so it says whose. */
function leaveSignedIn(email = ''): void {
  const whose = h('p', { class: 'line' }, h('bdi', null, email))
  if (belongsInApp()) showDone('doneResetApp', whose)
  else showDone('doneResetLogin', whose, signInKey())
}

function postCredentials(path: string): Promise<Answer | null> {
  return post(path, { email: typedEmail(), password: field('pw').value, clientCaps: ['verify_only'] })
}

/** The service sent a code with such a token; asking for another would void it. */
function enterVerifyOnly(answer: Answer | null): boolean {
  const token = asText(answer?.j.token)
  if (!answer || !token) return false
  const verifyOnly = (answer.j.ok === true && answer.j.verifyOnly === true) || answer.j.error === 'verify_required'
  if (verifyOnly) enterVerify(emailOf(answer), answer.j.emailSent !== false, () => token)
  return verifyOnly
}

async function sendAgain(key: HTMLButtonElement, request: () => Promise<Answer | null>): Promise<void> {
  key.disabled = true
  if (await request()) {
    setMsg(tt('resendOk'), 'ok')
    await sleep(SEND_AGAIN_MS)
  } else {
    setMsg(tt('netErr'))
  }
  key.disabled = false
}

function offerNewReset(): void {
  if (document.getElementById('reRequest')) return
  byId('authForm').append(h('p', { id: 'reRequest', class: 'line' }, link('/reset.html', tt('reRequest'))))
}

/** In a phone's browser the root page only offers the app for download; this person has it already. */
function belongsInApp(): boolean {
  return !inNativeShell() && nextPath() === '/' && PHONE.test(navigator.userAgent)
}

function signInKey(): HTMLElement {
  return h('a', { href: loginWithoutResetToken(), class: 'authbtn' }, tt('goLogin'))
}

function loginWithoutResetToken(): string {
  const url = new URL(`/login.html${location.search}`, location.href)
  url.searchParams.delete('t')
  return url.pathname + url.search
}

function emailOf(answer: Answer): string {
  return asText(answer.j.email) || typedEmail()
}

function typedEmail(): string {
  return field('email').value.trim()
}
