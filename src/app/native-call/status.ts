/** The runtime's states, as the header and the orb show them. */

import { t } from '@/i18n'
import { setError } from '@/ui/notify'
import { CALLPTT, CSW, callStatusText } from '../call'
import { setConn, setStatus, showPhase } from '../head-status'
import { clearNativeHydratedSessionReset, setNativeHydratedSessionReset } from '../text-send'
import { type Call, deps, ERROR_MS } from './ownership'
import type { NativeCallSnapshot } from './runtime'

const READY = ['listening', 'thinking', 'speaking']
const NOT_READY = ['connecting', 'authenticating', 'reconnecting', 'interrupted']

/** The last state that the runtime reported was "speaking". */
export let nativeSpeaking = false

export function applyStateEvent(call: Call, { state, message }: NativeCallSnapshot): void {
  if (state === 'error') setError(t('err.mic_failed', { msg: message }), ERROR_MS)
  const ready = READY.includes(state)
  if (ready || state === 'stopped') nativeSpeaking = state === 'speaking'
  if (ready || NOT_READY.includes(state) || state === 'reauth') call.ready = ready
  if (ready) setConn('connected')
  show(state)

  if (state === 'listening') call.frames.askAgain()
  else if (ready) CSW.heard(Date.now())
  // Its socket dropped. When only the audio was interrupted, the turns go on.
  else if (state === 'reconnecting') deps.dropInflightReplies()
}

export function applyNativeSnapshotState(call: Call, snapshot: NativeCallSnapshot): void {
  const { connected, speaking, state, pendingReset } = snapshot
  call.ready = connected
  clearNativeHydratedSessionReset()
  if (pendingReset.id && pendingReset.brain) setNativeHydratedSessionReset(pendingReset)
  if (connected) setConn('connected')

  // What a snapshot says of `speaking` is newer than its state.
  const shown = speaking
    ? 'speaking'
    : state === 'speaking'
      ? 'unknown'
      : state || (connected ? 'listening' : 'unknown')
  if (show(shown)) return
  if (connected) setStatus(callStatusText())
  else setConn('connecting')
}

/** False for a state that has no look of its own. */
function show(state: string): boolean {
  if (state === 'listening') {
    // Between two holds the microphone is really off.
    setStatus(callStatusText(), CALLPTT.isPtt() ? '' : state)
  } else if (state === 'thinking' || state === 'speaking') showPhase(state)
  else if (NOT_READY.includes(state)) setConn('connecting')
  else if (state === 'reauth') deps.reauth()
  else return false
  return true
}
