/**
 * The voice call, and the voice message without one. Inside the iPhone shell a native runtime carries a call;
 * everywhere else the page listens itself. Behind this door:
 *
 * - `start`, `stop`   from the tap to listening, and every way back
 * - `web-call`        what one call on the page holds: microphone, detector, utterance group
 * - `phase`           what the call button and the status line say
 * - `pickup`          always on, or hold to talk
 * - `deafness`        quiet reports about a call that hears nothing
 * - `push-to-talk`    a message recorded outside a call; `space-key` holds either kind
 */

import { setStatus } from '@/app/head-status'
import { isOpenThread } from '@/net/active-brain'
import { keepAwake } from '@/ui/silencer'
import { CSW } from './call/deafness'
import { type CallDeps, deps, setCallDeps } from './call/deps'
import { callStatusText, updateOrb } from './call/phase'
import { initPickup } from './call/pickup'
import { listenToSpaceKey } from './call/space-key'
import { endStartGrace, startVoice } from './call/start'
import { hangUp, stopForBackground, stopVoice } from './call/stop'
import { webCall } from './call/web-call'
import { callThread, callUnderWay, running, setBackAt, setWasRunning, wasRunning } from './call-state'
import './call/call.css'

export { micEnv } from './call/deps'
export { lastingStatus, userTalks } from './call/phase'
export { CALLPTT } from './call/pickup'
export { pttCancelRec, pttDown, pttUp } from './call/push-to-talk'
export { showAdoptedCall } from './call/start'
export { releaseMic, showCallEnded } from './call/stop'
export { CSW, callStatusText, hangUp, startVoice, stopVoice, updateOrb }

export function initCall(given: CallDeps): void {
  setCallDeps(given)
  initPickup()
  listenToSpaceKey()
}

export function toggleCall(): void {
  void (running ? hangUp() : startVoice())
}

/** For a change of microphone. True when a call runs again. */
export async function restartCall(): Promise<boolean> {
  if (!(await stopVoice())) return false
  await startVoice()
  // An impatient tap may have begun another start meanwhile, with the same microphone.
  return callUnderWay()
}

export function followThread(): void {
  webCall?.endSentence()
}

export function onPageHidden(): void {
  stopForBackground()
  CSW.suspend()
}

export function onPageVisible(): void {
  if (!deps.NVC.owns()) endStartGrace()
  stopForBackground()
  CSW.resume(Date.now())
  // The browser has dropped the lock of a call that went on in the background.
  if (callUnderWay()) keepAwake()
  if (!wasRunning) return
  setWasRunning(false)
  setBackAt(Date.now())
  // In another chat there is no offer, and its own status stays.
  if (isOpenThread(callThread)) setStatus(callStatusText())
}
