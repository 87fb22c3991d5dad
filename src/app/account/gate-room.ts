/** The door to everything behind the sign-in gate, and the list of what each of its controls does. */

import { doGoogle, doRequestReset, doResend, dropGoogleOnNative, initAuthActions } from '@/ui/auth-actions'
import { authView, onAuthView, openAuthGate } from '@/ui/auth-gate'
import { authViews, showAuthView } from '@/ui/auth-views'
import { isEnter } from '@/ui/dom'
import { isRemember, setRemember } from './remembered'
import { authSetMode, doAuthSubmit, type FormMode } from './sign-in'
import { ACCT, onAccountChange, pendingVerify, VERIFIED_KEY } from './state'
import { useAnotherAccount } from './switch'
import { gateBack, noteGateView, renderAccountSwitch } from './switcher'
import { doVerify, enterApp, leaveVerify, noticeVerified } from './verify'
import '@/ui/auth-views.css'
import '@/ui/account-rows.css'

export { authSetMode } from './sign-in'
export { gateBack, gateBackable, mountSwitcher, nativeFillEmail, nativeFillId } from './switcher'
export { resumeVerify } from './verify'

/**
 * fetchGate calls this only while it holds no room, so the listeners on window and document are
 * not added twice.
 */
export function wireAuth(): void {
  const { main, pick, verify, reset } = authViews()
  // Passed as functions because both values change after the wiring. An address that is waiting
  // for its code goes before that of the current account.
  initAuthActions(
    () => pendingVerify?.email ?? ACCT.email,
    () => pendingVerify?.token ?? '',
  )

  onSubmit(main.el, doAuthSubmit)
  main.email.onkeydown = (key) => {
    if (!isEnter(key)) return
    // Enter would otherwise submit the form while the password may still be empty; here it only
    // moves on to that field.
    key.preventDefault()
    main.password.focus()
  }
  main.remember.checked = isRemember()
  main.remember.onchange = () => setRemember(main.remember.checked)
  main.toggle.onclick = () => authSetMode(ACCT.mode === 'login' ? 'signup' : 'login')
  main.forgot.onclick = () => {
    openAuthGate('authReset')
    // Takes over the address already typed; an empty field leaves what the reset form had.
    reset.email.value = main.email.value.trim() || reset.email.value
  }
  main.google.onclick = doGoogle
  main.back.onclick = () => void gateBack()
  dropGoogleOnNative()

  pick.other.onclick = useAnotherAccount

  onSubmit(verify.el, doVerify)
  verify.resend.onclick = () => void doResend()
  verify.later.onclick = enterApp
  verify.other.onclick = () => leaveVerify('login')

  onSubmit(reset.el, doRequestReset)
  reset.back.onclick = () => openAuthGate('authMain')

  // Storage events come from other tabs, so this catches a verification noted there. The next line
  // checks again whenever the page becomes visible, and the one after it covers what happened
  // before the wiring.
  addEventListener('storage', ({ key }) => key === VERIFIED_KEY && void noticeVerified())
  document.addEventListener('visibilitychange', () => document.hidden || void noticeVerified())
  void noticeVerified()

  authSetMode('login')
  onAccountChange(renderAccountSwitch)
  onAuthView((view) => {
    showAuthView(view)
    // It names an address, which must not wait in the page for the next person.
    if (view !== 'authVerify') verify.sub.textContent = ''
    noteGateView(view)
  }, stepBack)

  // Escape arrives here. The list of accounts has no branch, as there is no step behind it, and
  // the verify screen can be left this way only while its "later" button is shown.
  function stepBack(): void {
    if (authView === 'authReset') openAuthGate('authMain')
    else if (authView === 'authMain') void gateBack()
    else if (authView === 'authVerify' && !verify.later.hidden) enterApp()
  }
}

/** What was typed into a shell's own form goes through ours. */
export function submitForm(mode: FormMode, email: string, password: string): Promise<void> {
  const { main } = authViews()
  // doAuthSubmit takes no arguments, so the fields and the mode have to be set before it is
  // called.
  main.email.value = email
  main.password.value = password
  authSetMode(mode)
  return doAuthSubmit()
}

/**
 * Like submitForm, it fills in the page's own field first, since doRequestReset is not given the
 * address.
 */
export function submitReset(email: string): Promise<void> {
  authViews().reset.email.value = email
  return doRequestReset()
}

function onSubmit(form: HTMLFormElement, submit: () => Promise<void>): void {
  form.onsubmit = (event) => {
    // Without this the browser would submit the form itself and navigate, which would end the page
    // while the request is under way.
    event.preventDefault()
    void submit()
  }
}
