/** The standalone pages' four forms: their texts, their fields and what each checks before anything is sent. */

import { SITE_HOST } from '@/i18n/src/deployment'
import { markGoogleStart } from '@/net/sign-in-marks'
import { byId, h } from '@/ui/dom'
import { keepKeyboardPlace } from '@/ui/keyboard-place'
import { loginEmailOk, PASSWORD_MIN, pwLevel, signupEmailOk } from '@/util/credentials'
import { requestReset, setNewPassword, signIn, signUp } from './flows'
import { busyBtn, type FieldName, field, fieldErr, link, queryValue, setMsg, withNext } from './page'
import { type TextKey, tt, ttWith } from './texts'

interface Check {
  name: FieldName
  passes(input: HTMLInputElement): boolean
  error: TextKey
}

interface Form {
  texts: [title: TextKey, sub: TextKey, submit: TextKey]
  /** In the order of the fields; the form shows only the fields that it checks. */
  checks: Check[]
  send(): Promise<void>
  switchLine(): (Node | string)[]
}

const SITE = `https://${SITE_HOST}`
const LEVELS = [undefined, 'pwWeak', 'pwOk', 'pwStrong'] as const

const NEW_EMAIL: Check = { name: 'email', passes: ({ value }) => signupEmailOk(value.trim()), error: 'badEmail' }
const EMAIL: Check = { name: 'email', passes: ({ value }) => loginEmailOk(value.trim()), error: 'badEmail' }
const PASSWORD: Check = { name: 'pw', passes: ({ value }) => value.length >= PASSWORD_MIN, error: 'weakPw' }
const REPEATED: Check = { name: 'pw2', passes: ({ value }) => value === field('pw').value, error: 'pwMismatch' }
const AGREED: Check = { name: 'consent', passes: ({ checked }) => checked, error: 'consentErr' }

const FORMS: Record<'signup' | 'login' | 'reset' | 'setpw', Form> = {
  signup: {
    texts: ['signupTitle', 'signupSub', 'submitSignup'],
    checks: [NEW_EMAIL, PASSWORD, AGREED],
    send: signUp,
    switchLine: () => linkedLine('toLogin', '/login.html'),
  },
  login: {
    texts: ['loginTitle', 'loginSub', 'submitLogin'],
    checks: [EMAIL, PASSWORD],
    send: signIn,
    switchLine: () => linkedLine('toSignup', '/signup.html'),
  },
  reset: {
    texts: ['resetTitle', 'resetSub', 'submitReset'],
    checks: [EMAIL],
    send: requestReset,
    switchLine: backToLogin,
  },
  setpw: {
    texts: ['setpwTitle', 'setpwSub', 'submitSetpw'],
    checks: [PASSWORD, REPEATED],
    send: setNewPassword,
    switchLine: backToLogin,
  },
}

export function applyStaticText(): void {
  const form = pageForm()
  const [title, sub, submit] = form.texts
  document.title = `${tt(title)} · UVRA`
  byId('wordmark', HTMLAnchorElement).href = SITE
  byId('authTitle').textContent = tt(title)
  byId('authSub').textContent = tt(sub)
  byId('submitBtn').textContent = tt(submit)
  byId('switchline').append(...form.switchLine())
  field('pw').placeholder = tt('pwPh')
  const documentLink = (href: string, key: TextKey) => h('a', { href, target: '_blank', rel: 'noopener' }, tt(key))
  const privacy = documentLink('/privacy.html', 'privacyWord')
  const terms = documentLink(`${SITE}/terms.html`, 'termsWord')
  document.getElementById('consentText')?.replaceChildren(...ttWith('consentText', { privacy, terms }))
}

export function wireForm(): void {
  const form = pageForm()
  byId('emailField').hidden = !form.checks.some(({ name }) => name === 'email')
  byId('pwField').hidden = !form.checks.includes(PASSWORD)
  form.checks.forEach(wireCheck)
  wirePwMeter()
  wireGoogle()
  keepKeyboardPlace()
  byId('authForm').onsubmit = (event) => {
    event.preventDefault()
    submit(form)
  }
}

function pageForm(): Form {
  const mode = document.body.dataset.authMode
  if (mode === 'reset') return queryValue('t') ? FORMS.setpw : FORMS.reset
  return mode === 'signup' ? FORMS.signup : FORMS.login
}

function submit(form: Form): void {
  const key = byId('submitBtn', HTMLButtonElement)
  if (key.disabled) return
  setMsg('')
  for (const { name } of form.checks) fieldErr(name)
  const failed = form.checks.find(({ name, passes }) => !passes(field(name)))
  if (!failed) {
    void busyBtn(key, form.send())
    return
  }
  fieldErr(failed.name, tt(failed.error))
  field(failed.name).focus()
}

/** An error goes as soon as it is mended; an address is also checked when the user leaves it. */
function wireCheck({ name, passes, error }: Check): void {
  const input = field(name)
  input.addEventListener('input', () => (name === 'email' || passes(input)) && fieldErr(name))
  if (name !== 'email') return
  input.onblur = ({ relatedTarget }) => {
    // On the way to the link in its own help line, which must still be there for the click.
    if (relatedTarget instanceof Node && byId('emailhelp').contains(relatedTarget)) return
    if (input.value.trim() && !passes(input)) fieldErr(name, tt(error))
    else fieldErr(name)
  }
}

function wirePwMeter(): void {
  const meter = document.getElementById('pwmeter')
  if (!meter) return
  field('pw').addEventListener('input', () => {
    const level = pwLevel(field('pw').value)
    const words = LEVELS[level]
    meter.dataset.lv = String(level)
    byId('pwlv').textContent = words ? tt(words) : ''
  })
}

function wireGoogle(): void {
  const google = document.getElementById('gbtn')
  if (!google) return
  google.setAttribute('href', `/auth/google?redirect=${encodeURIComponent(withNext(location.pathname))}`)
  google.onclick = markGoogleStart
  google.onauxclick = markGoogleStart
}

function linkedLine(key: TextKey, path: string): (Node | string)[] {
  const [before = '', words, after = ''] = tt(key).split(/\{\/?a\}/)
  return [before, link(withNext(path), words), after]
}

function backToLogin(): Node[] {
  return [link('/login.html', tt('backLogin'))]
}
