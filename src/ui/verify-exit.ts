/** The way out of the verify view for someone whose address takes no mail, so that no code will ever come. */

import { authLink, authViews, keyed } from './auth-views'
import { h } from './dom'

let exit: HTMLElement | undefined
let useOtherEmail = () => {}

/** Shown only when the service said that the mail did not go out: nothing is guessed. */
export function showVerifyExit(emailSent: unknown, then = useOtherEmail): boolean {
  const shown = emailSent === false
  useOtherEmail = then
  if (shown) exit ??= buildExit()
  if (exit) exit.hidden = !shown
  return shown
}

function buildExit(): HTMLElement {
  const other = authLink('authVerifyOtherEmail', 'auth.verify.other_email')
  const support = keyed(h('p', { id: 'authVerifySupport' }), 'auth.verify.support')
  const el = h('div', { id: 'authVerifyExit', class: 'authexit' }, other, support)
  other.onclick = () => {
    el.hidden = true
    useOtherEmail()
  }
  authViews().verify.sub.after(el)
  return el
}
