/** When the sign-in gate stands. It covers the page at once; its views are a room that most starts never fetch. */

import { t } from '@/i18n'
import { reloadPage } from '@/net/reload'
import { authMsg, authView, closeAuthGate, openAuthGate } from '@/ui/auth-gate'
import { byId } from '@/ui/dom'
import { asRecord, asText } from '@/util/read'
import { after } from '@/util/wait'
import { hasRemembered } from './remembered'
import { ACCT, loginStands, pendingVerify, setPendingVerify } from './state'

type GateRoom = typeof import('./gate-room')

/** On a line that has stalled its code may neither come nor fail, and the gate is empty without it. */
const STALLED_MS = 10_000

let room: GateRoom | undefined

/** The one authority over the gate: closed for whoever may be here, else open. */
export function enforceLoginGate(): void {
  // No automatic signal pushes away a screen that is waiting for its code.
  if (pendingVerify && authView === 'authVerify') return
  if (loginStands()) closeAuthGate()
  else openLoginGate()
}

/** True: drop the action, the gate is asking for a sign-in. */
export function blockIfNotLoggedIn(): boolean {
  if (loginStands()) return false
  enforceLoginGate()
  return true
}

export function openLoginGate(): void {
  openAuthGate(hasRemembered() ? 'authPick' : 'authMain')
  withGate((gate) => gate.authSetMode('login'))
}

export function openVerifyGate(): void {
  openAuthGate('authVerify')
  withGate((gate) => void gate.resumeVerify(ACCT.email))
}

/** The transport fires this just before it reports "reauth", so the holder stands before the wipe runs. */
export function listenForVerifyRequired(): void {
  addEventListener('ew:verify-required', (event) => {
    const token = event instanceof CustomEvent ? asText(asRecord(event.detail).token) : ''
    if (!token) return
    const holder = { token, email: ACCT.email }
    setPendingVerify(holder)
    openAuthGate('authVerify')
    withGate((gate) => void gate.resumeVerify(holder.email, holder))
  })
}

/** Unlike other rooms this one serves whoever is here when it arrives: the gate is what stands between two people. */
export function withGate(use: (room: GateRoom) => void): void {
  if (room) use(room)
  else void fetchGate().then(() => room && use(room))
}

export function fetchGate(): Promise<void> {
  const arrived = after(STALLED_MS, () => offerReload('stalled'))
  return import('./gate-room')
    .then((loaded) => {
      if (!room) loaded.wireAuth()
      room = loaded
      byId('authReload').hidden = true
    }, offerReload)
    .finally(arrived)
}

/** Nothing is lost by a reload here, and it also helps when a new release has taken the old file away. */
function offerReload(error: unknown): void {
  console.warn('[gate]', error)
  authMsg(t('auth.err.network'), 'err')
  byId('authReload').hidden = false
  byId('authReload').onclick = () => void reloadPage()
}
