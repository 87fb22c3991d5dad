/** The choice of backend. */

import { type BackendConfig, getBackend, inCloud, saveBackend } from '@/net/backend'
import { forceReconnect, getReadyState } from '@/net/ws'
import { watchIdentity } from '@/util/identity'
import { deps } from '../onboard'

/** Switches between the service's models and an own key. False when nothing was saved; then no key may be sent. */
export async function chooseBackend(choice: BackendConfig): Promise<boolean> {
  if (isCurrent(choice) && getReadyState() === WebSocket.OPEN) return true
  const samePerson = watchIdentity()
  if (deps.NVC.owns() && !(await deps.stopVoice(true))) return false
  if (!samePerson()) return false

  saveBackend(withSessionToken(choice))
  deps.setActive(true)
  forceReconnect({ resetAuth: true })
  return true
}

function isCurrent({ mode, provider, model }: BackendConfig): boolean {
  const current = getBackend()
  return current?.mode === mode && (mode !== 'byo' || (current.provider === provider && current.model === model))
}

/** The choice is made within one account; it must not fall back to an anonymous token. */
function withSessionToken(choice: BackendConfig): BackendConfig {
  const current = getBackend()
  const bothInCloud = [current, choice].every(inCloud)
  return bothInCloud && !choice.token ? { ...choice, token: current?.token } : choice
}
