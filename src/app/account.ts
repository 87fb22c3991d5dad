/**
 * Who is signed in, and every road by which that changes. The gate is only a mask over the page: the real barrier
 * is that each sender asks `blockIfNotLoggedIn` and `blockIfNoConsent` just before it sends.
 */

import { authPost } from '@/net/auth-api'
import { wsSendConfirmed } from '@/net/ws'
import { h } from '@/ui/dom'
import { withRoom } from '@/ui/lazy'
import { watchIdentity } from '@/util/identity'
import { asNumber } from '@/util/read'
import { listenForVerifyRequired, withGate } from './account/login-gate'
import { watchOtherTabs } from './account/owner'
import { type AccountDeps, setAccountDeps } from './account/state'

export {
  blockIfNoConsent,
  clearAiConsent,
  grantAiConsent,
  hasAiConsent,
  takePendingConsentAction,
} from './account/consent'
export {
  blockIfNotLoggedIn,
  enforceLoginGate,
  fetchGate,
  openLoginGate,
  openVerifyGate,
  withGate,
} from './account/login-gate'
export { enforceDataOwner, sessionMovedOn } from './account/owner'
export { dropToken, leaving } from './account/remembered'
export { blankToken, doLogout, isLeaving, keepSignedIn, onLogoutClick } from './account/session'
export { captureHashToken, enforceRememberOnBoot, restoreAcctHint, settleLoginGate } from './account/start'
export { ACCT, beginTransition, isLoggedIn, loginStands, onAccountChange, setAccount } from './account/state'

export function initAccount(deps: AccountDeps): void {
  setAccountDeps(deps)
  listenForVerifyRequired()
  watchOtherTabs()
}

/** A confirmed send that counts only when the same person is still here as it is accepted. */
export async function wsSendForCurrentIdentity(...send: Parameters<typeof wsSendConfirmed>): Promise<boolean> {
  const samePerson = watchIdentity()
  const accepted = await wsSendConfirmed(...send).catch(() => false)
  return accepted && samePerson()
}

/** Asks first: one tap never deletes. */
export function confirmDeleteAccount(): void {
  withRoom(import('./account/deletion'), (room) => room.askToDelete())
}

/**
 * The settings page's "Switch account" section; it shows and redraws itself. Its code is the gate's,
 * so whoever has seen the sign-out key can also sign out, and in again, on a line that has gone since.
 */
export function accountSwitcher(): HTMLElement {
  const section = h('section', { id: 'acctSwitch', hidden: true })
  withGate((room) => room.mountSwitcher(section))
  return section
}

/** Disconnects one of the user's computers. Connecting again on that machine brings it back. */
export async function revokeComputer(computerId: string): Promise<{ ok: boolean; kicked: number }> {
  const samePerson = watchIdentity()
  const reply = await authPost('/auth/revoke-computer', { computerId }, true).catch(() => null)
  if (!reply || !samePerson()) return { ok: false, kicked: 0 }
  return { ok: reply.status === 200 && reply.j.ok === true, kicked: asNumber(reply.j.kicked) ?? 0 }
}
