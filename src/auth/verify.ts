/** The standalone pages' verify screen: the code from the mail, the resend with its countdown, and the way out. */

import { byId, h } from '@/ui/dom'
import { CODE_DIGITS, codeDigits } from '@/util/credentials'
import { asText } from '@/util/read'
import { busyBtn, field, fieldErr, goNext, link, setMsg, showScreen, withNext } from './page'
import { type Answer, errText, isVerified, post, storeToken, succeeded } from './service'
import { tt, ttWith } from './texts'

const COOLDOWN_S = 30

let countdown = 0
let exit: HTMLElement | undefined

/** A verify-only `bearer` is never stored: the app would connect with any token that it finds. */
export function enterVerify(email: string, mailSent: boolean, bearer: () => string): void {
  const code = field('code')
  showScreen('verifyScreen')
  setMsg('')
  showMailState(email, mailSent)
  code.focus()
  // No `maxlength`: it would cut a pasted "123 456" before its last digit.
  code.oninput = () => {
    code.value = codeDigits(code.value)
    fieldErr('code')
    void verify(bearer)
  }
  byId('verifyBtn').onclick = () => void verify(bearer)
  byId('resendBtn').onclick = () => void resend(email, bearer())
}

export function requestCode(token: string): Promise<Answer | null> {
  return post('/auth/resend-code', {}, token)
}

export function mailWentOut(answer: Answer | null): boolean {
  return succeeded(answer) && answer?.j.emailSent !== false
}

async function verify(bearer: () => string): Promise<void> {
  const key = byId('verifyBtn', HTMLButtonElement)
  const code = field('code').value
  if (code.length < CODE_DIGITS || key.disabled) return
  const token = bearer()
  if (!token) return signInAgain()
  const answer = await busyBtn(key, post('/auth/verify', { code }, token))
  const verified = succeeded(answer) || (await busyBtn(key, isVerified(token)))
  if (verified) {
    if (!bearer()) return signInAgain()
    storeToken(asText(answer?.j.token) || bearer())
    goNext('doneVerified')
    return
  }
  const signIn = answer && verified === undefined && link(withNext('/login.html'), tt('alreadyVerified'))
  fieldErr('code', errText(answer), ...(signIn ? [' ', signIn] : []))
  if (answer?.j.emailSent === false) showExit(true)
}

async function resend(email: string, token: string): Promise<void> {
  if (!token) return signInAgain()
  byId('resendBtn', HTMLButtonElement).disabled = true
  const answer = await requestCode(token)
  if (!answer || answer.status === 429) {
    startCooldown(COOLDOWN_S)
    setMsg(errText(answer))
    return
  }
  const sent = mailWentOut(answer)
  showMailState(email, sent)
  if (sent) setMsg(tt('resendOk'), 'ok')
}

/** The session ended in another tab. */
function signInAgain(): void {
  location.replace(withNext('/login.html'))
}

function showMailState(email: string, sent: boolean): void {
  byId('verifySub').replaceChildren(...ttWith(sent ? 'verifySub' : 'verifySubFail', { email: h('bdi', null, email) }))
  showExit(!sent)
  startCooldown(sent ? COOLDOWN_S : 0)
  if (!sent) setMsg(tt('mailFail'))
}

/** Counted against the clock: a phone stops the timers while its owner is in the mail app. */
function startCooldown(seconds: number): void {
  const key = byId('resendBtn', HTMLButtonElement)
  const endsAt = Date.now() + seconds * 1000
  const step = () => {
    const left = Math.round((endsAt - Date.now()) / 1000)
    key.disabled = left > 0
    key.replaceChildren(...(left > 0 ? ttWith('resendIn', { s: String(left) }) : [tt('resend')]))
    if (left <= 0) clearInterval(countdown)
  }
  clearInterval(countdown)
  countdown = window.setInterval(step, 1000)
  step()
}

function showExit(shown: boolean): void {
  if (shown && !exit) {
    const onclick = () => location.assign(`/signup.html${location.search}`)
    const other = h('button', { id: 'otherEmailBtn', type: 'button', class: 'authlink', onclick }, tt('otherEmail'))
    exit = h('div', { id: 'verifyExit', class: 'authexit' }, other, h('p', null, tt('supportLine')))
    byId('verifySub').after(exit)
  }
  if (exit) exit.hidden = !shown
}
