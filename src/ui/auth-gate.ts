/** The sign-in gate as a dialog: open or closed, which of its views shows, and its message line. */

import { attempt } from '@/util/attempt'
import { onWipe } from '@/util/wipe'
import { holdDialog } from './dialog'
import { byId, eraseField } from './dom'
import { focusScreen } from './screen-focus'

export type AuthView = 'authMain' | 'authVerify' | 'authReset' | 'authPick'

/** The view in front of the user; null while the gate is closed. */
export let authView: AuthView | null = null

let listener: ((view: AuthView | null) => void) | undefined
let leave: (() => void) | undefined
let releaseDialog: (() => void) | undefined

export function isAuthGateOpen(): boolean {
  return authView !== null
}

/** Opens the gate on `view`, or turns the open gate to it. Either way the message line starts empty. */
export function openAuthGate(view: AuthView = 'authMain'): void {
  const gate = byId('authgate')
  gate.classList.add('show')
  releaseDialog ??= holdDialog(gate, () => leave?.())
  show(view)
}

export function closeAuthGate(): void {
  if (!isAuthGateOpen()) return
  byId('authgate').classList.remove('show')
  releaseDialog?.()
  releaseDialog = undefined
  // No password stays behind a closed gate.
  emptyAuthFields()
  show(null)
  focusScreen()
}

/** The empty text clears the line. */
export function authMsg(text: string, kind?: 'err' | 'ok'): void {
  const line = byId('authMsg')
  line.textContent = text
  line.className = kind ? `authmsg ${kind}` : 'authmsg'
}

/**
 * Sets the one listener, which draws the views. They may come after the gate opened, so it is told at once. `onEscape`
 * takes a step back, where there is one.
 */
export function onAuthView(draw: (view: AuthView | null) => void, onEscape: () => void): void {
  listener = draw
  leave = onEscape
  draw(authView)
}

export function emptyAuthFields(): void {
  byId('authgate').querySelectorAll<HTMLInputElement>('input.field').forEach(eraseField)
}

/** Leaves nothing that one person typed or was told, and no key locked by their request. */
function resetAuthGate(): void {
  emptyAuthFields()
  for (const key of byId('authgate').querySelectorAll<HTMLButtonElement>('.authbtn')) key.disabled = false
  authMsg('')
}
onWipe('sign-in gate and account', resetAuthGate)

function show(view: AuthView | null): void {
  authView = view
  authMsg('')
  attempt('auth-view', () => listener?.(view))
}
