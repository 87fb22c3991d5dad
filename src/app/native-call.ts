/**
 * In the iPhone shell a native runtime carries the call, with a socket of its own, so that it goes on while the screen
 * is locked. The page lends it the transport and draws what it reports. One rule stands above all others: the page
 * opens no socket until the runtime is known to have none. Behind this door:
 *
 * - `runtime`     asking the shell, and reading its answers
 * - `ownership`   who has the transport: the claim, the stop, the release
 * - `start`       from the tap to a call that is ready
 * - `recovery`    what happened while the page was not looking: a reload, a locked screen, a claim that leaked
 * - `events`      what the runtime reports; `status` draws it
 * - `projection`  the cloud's frames, each once and in order; `acks` confirms them
 * - `controls`    what the page wants of a running call
 */

import { initEvents } from './native-call/events'
import { type NativeCallDeps, setDeps } from './native-call/ownership'

export {
  acceptsCredential,
  replayMedia,
  setPickup,
  stopPlayback,
  stopSpeaking,
  updateContext,
  updateCredential,
} from './native-call/controls'
export { owns, pickupCapability, stop, voiceRideCapability } from './native-call/ownership'
export { bootstrap, drain, reclaimIfIdle } from './native-call/recovery'
export { start, takeStartFailure } from './native-call/start'
export { nativeSpeaking } from './native-call/status'

export function initNativeCall(deps: NativeCallDeps): void {
  setDeps(deps)
  initEvents(deps.tray)
}
