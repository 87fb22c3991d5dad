/** What follows from the choice of backend: the page's mode classes, and the pairing sheet's door. */

import { backendLabel, getBackend, saveBackend } from '@/net/backend'
import { forceReconnect, getReadyState } from '@/net/ws'
import { withRoom } from '@/ui/lazy'
import { onWipe } from '@/util/wipe'
import { activeBrain } from './thread'

interface OnboardDeps {
  /** Sets the wish for a connection. */
  setActive(wanted: boolean): void
  NVC: { owns(): boolean }
  /** Ends a call without reconnecting; true once it is known to have ended. */
  stopVoice(stayOffline: true): Promise<boolean>
  /** The cloud assistant has said how deeply it can think. */
  assistantDepthKnown(): boolean
}

export let deps: OnboardDeps
let closeSheet = () => {}

export function initOnboard(given: OnboardDeps): void {
  deps = given
}

/** The simple mode hides what only a local backend needs. */
export function applyBackendMode(): void {
  document.body.classList.toggle('mode-simple', getBackend()?.mode !== 'local')
  document.getElementById('curbackend')?.replaceChildren(backendLabel())
  updateRelayUi()
}

/** The two cases in which the simple mode shows the thinking depth after all. */
export function updateRelayUi(): void {
  const { classList } = document.body
  classList.toggle('relay-brain', activeBrain.startsWith('agent:'))
  classList.toggle('assist-depth', activeBrain === 'assistant' && deps.assistantDepthKnown())
}

/** Opens the pairing sheet, and a connection on which it can see the computer arrive. */
export function showOnboarding(): void {
  if (!getBackend()) saveBackend({ mode: 'cloud' })
  deps.setActive(true)
  if (getReadyState() > WebSocket.OPEN) forceReconnect({ resetAuth: true })
  withRoom(import('./onboard/pairing-sheet'), (room) => {
    closeSheet()
    closeSheet = room.openPairingSheet()
  })
}

onWipe('sheets', () => closeSheet())

onWipe('header', updateRelayUi)
