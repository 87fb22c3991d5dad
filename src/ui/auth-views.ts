/** The sign-in gate's four views. This only builds them; `app/account` gives them their behaviour. */

import { type MessageKey, t } from '@/i18n'
import { codeDigits } from '@/util/credentials'
import type { AuthView } from './auth-gate'
import { byId, type Child, h, type Props } from './dom'

export type AuthViews = ReturnType<typeof createViews>

const EMAIL_FIELD = { type: 'email', autocomplete: 'email', autocapitalize: 'off', spellcheck: 'false' }

let views: AuthViews | undefined

/** The gate's controls; the first call puts them on the page. */
export function authViews(): AuthViews {
  if (views) return views
  views = createViews()
  byId('authMsg').before(views.sub, ...views.all)
  return views
}

export function showAuthView(shown: AuthView | null): void {
  for (const view of authViews().all) view.classList.toggle('on', view.id === shown)
  // A key that went away with its view must not take the keyboard out of the dialog.
  const focusIsLost = !document.activeElement?.closest('.authview.on, .cdpick')
  if (!shown || !focusIsLost) return
  // The heading, where there is one, tells a screen reader what has come.
  const place = document.querySelector<HTMLElement>('.authview.on > h2') ?? byId('authgate')
  place.tabIndex = -1
  place.focus({ preventScroll: true })
}

/** Gives `el` a text that follows the display language. */
export function keyed<El extends HTMLElement>(el: El, key: MessageKey): El {
  el.dataset.i18n = key
  el.textContent = t(key)
  return el
}

export function authLink(id: string, key: MessageKey): HTMLButtonElement {
  return keyed(h('button', { id, type: 'button', class: 'authlink' }), key)
}

function createViews() {
  const main = createMain()
  const pick = createPick()
  const verify = createVerify()
  const reset = createReset()
  return { sub: h('p', { id: 'authSub' }), main, pick, verify, reset, all: [main.el, pick.el, verify.el, reset.el] }
}

function createMain() {
  const email = field('authEmail', 'auth.email.ph', { ...EMAIL_FIELD, enterkeyhint: 'next' })
  const password = field('authPw', 'auth.password.ph', { type: 'password', enterkeyhint: 'go' })
  const remember = h('input', { id: 'authRemember', type: 'checkbox' })
  const submit = submitKey('authSubmit', 'auth.btn.login')
  const toggle = authLink('authToggle', 'auth.to_signup')
  const forgot = authLink('authForgot', 'auth.forgot')
  const divider = keyed(h('div', { class: 'authdiv' }), 'auth.or')
  const google = keyed(h('button', { id: 'authGoogle', type: 'button', class: 'authgoogle' }), 'auth.google')
  const back = authLink('authAddBack', 'auth.back')
  const backRow = h('div', { id: 'authAddBackRow', class: 'authlinks' }, back)
  const el = view(
    'authMain',
    keyed(h('label', { for: email.id }), 'auth.email'),
    email,
    keyed(h('label', { for: password.id }), 'auth.password'),
    password,
    h('label', { class: 'check' }, remember, keyed(h('span'), 'auth.remember')),
    submit,
    h('div', { class: 'authlinks' }, toggle, forgot),
    divider,
    google,
    backRow,
  )
  return { el, email, password, remember, submit, toggle, forgot, divider, google, back, backRow }
}

function createPick() {
  const list = h('div', { id: 'authPickList', class: 'acct-list' })
  const other = authLink('authPickOther', 'acct.switch.other')
  const el = view('authPick', keyed(h('h2'), 'acct.switch.pick'), list, h('div', { class: 'authlinks' }, other))
  return { el, list, other }
}

function createVerify() {
  const sub = h('p', { id: 'authVerifySub', class: 'authnote' })
  const code = field('authCode', 'auth.verify.ph', {
    inputmode: 'numeric',
    autocomplete: 'one-time-code',
    'aria-labelledby': 'authVerifyTitle',
    'aria-describedby': sub.id,
  })
  // No `maxlength`: it would cut a pasted "123 456" before its last digit.
  code.oninput = () => {
    code.value = codeDigits(code.value)
  }
  const submit = submitKey('authVerifyBtn', 'auth.verify.btn')
  const other = authLink('authVerifyOther', 'acct.switch.other')
  const resend = authLink('authResend', 'auth.verify.resend')
  const later = authLink('authVerifyLater', 'auth.verify.later')
  const title = keyed(h('h2', { id: 'authVerifyTitle' }), 'auth.verify.title')
  const el = view('authVerify', title, sub, code, submit, h('div', { class: 'authlinks' }, other, resend, later))
  return { el, sub, code, submit, other, resend, later }
}

function createReset() {
  const note = keyed(h('p', { id: 'authResetSub', class: 'authnote' }), 'auth.reset.sub')
  const email = field('authResetEmail', 'auth.email.ph', { ...EMAIL_FIELD, 'aria-labelledby': note.id })
  const submit = submitKey('authResetBtn', 'auth.reset.btn')
  const back = authLink('authResetBack', 'auth.back')
  const title = keyed(h('h2'), 'auth.reset.title')
  const el = view('authReset', title, note, email, submit, h('div', { class: 'authlinks' }, back))
  return { el, email, submit, back }
}

/** Real forms, for password managers and the keyboard's Go key. With this method one never leaves the page. */
function view(id: AuthView, ...content: Child[]): HTMLFormElement {
  return h('form', { id, class: 'authview', method: 'dialog', novalidate: true }, ...content)
}

function field(id: string, placeholder: MessageKey, props: Props): HTMLInputElement {
  return h('input', { id, class: 'field', placeholder: t(placeholder), 'data-i18n-ph': placeholder, ...props })
}

function submitKey(id: string, key: MessageKey): HTMLButtonElement {
  return keyed(h('button', { id, class: 'authbtn' }), key)
}
