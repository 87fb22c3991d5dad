/** Every way in which a call ends. A stop ends listening, never speaking: the reply under way may finish. */

import { wsSend } from '@/net/ws'
import { rest } from '@/ui/audio-context'
import { recOff } from '@/ui/rec-indicator'
import { releaseWake } from '@/ui/silencer'
import { attempt } from '@/util/attempt'
import { FRAME } from '@/wire/frames'
import { blockIfNoConsent, blockIfNotLoggedIn } from '../account'
import {
  bumpVoiceStartGeneration,
  callUnderWay,
  nativeCallRunning,
  running,
  setNativeCallRunning,
  setRunning,
  setStarting,
  setWasRunning,
} from '../call-state'
import { showThreadStatus } from '../head-status'
import { refreshMics } from '../mic'
import { NA } from '../platform'
import { SPK } from '../playback'
import { endCallVoices } from '../voice-uplink'
import { armCallSilenceWatch } from './deafness'
import { deps } from './deps'
import { updateOrb } from './phase'
import { CALLPTT } from './pickup'
import { endPushToTalk } from './push-to-talk'
import { closeWebCall, webCall } from './web-call'

/** The user's own wish, unlike all other stops. What has no answer yet is dropped, also by the cloud. */
export function hangUp(): Promise<boolean> {
  // The shell's runtime says goodbye on its own connection.
  if (!isNative()) wsSend({ type: FRAME.CALL_END })
  return stopVoice(false, true)
}

/** False when the shell did not confirm the stop: its call then still counts as running. */
export async function stopVoice(keepOffline = false, hungUp = false): Promise<boolean> {
  const native = isNative()
  const heldMic = running && !native
  stopListening(hungUp)

  const stopped = !native || (await deps.NVC.stop(keepOffline))
  setRunning(!stopped)
  setNativeCallRunning(!stopped)
  if (stopped) {
    // Before the button is drawn: the native surface reads the gate along with it.
    SPK.hangup()
    comeToRest()
    if (native) void refreshMics()
    else {
      void deps.CALLKA.stop()
      if (heldMic) NA.recOff()
      // The answer may be yet to come, and on an iPhone only a tap could start another context.
      rest()
    }
  }
  updateOrb()
  return stopped
}

/** The shell's call is over, whoever ended it. */
export function showCallEnded(): void {
  stopListening()
  setRunning(false)
  setNativeCallRunning(false)
  comeToRest()
  updateOrb()
}

/** Ends whatever holds a microphone. True when it is known to be off. */
export function releaseMic(keepOffline = false): Promise<boolean> {
  endPushToTalk()
  return callUnderWay() || deps.NVC.owns() ? stopVoice(keepOffline) : Promise.resolve(true)
}

/** A hidden page loses its microphone and its line, unless a shell keeps them. */
export function stopForBackground(): void {
  if (!running || nativeCallRunning || deps.CALLKA.held()) return
  void stopVoice()
  setWasRunning(true)
}

/** When the login or the consent has gone, its screen opens and the call ends. */
export function stopIfBlocked(): boolean {
  const blocked = blockIfNotLoggedIn() || blockIfNoConsent()
  if (blocked && callUnderWay()) void stopVoice()
  return blocked
}

function isNative(): boolean {
  return nativeCallRunning || deps.NVC.owns()
}

function stopListening(hungUp = false): void {
  bumpVoiceStartGeneration()
  if (!hungUp) {
    webCall?.endSentence()
    CALLPTT.setAside()
  }
  endCallVoices(hungUp)
  CALLPTT.callEnded()
  attempt('call', closeWebCall)
  setStarting(false)
  armCallSilenceWatch(false)
}

/** The assistant may still be at work on what was said, and header and orb go on saying so. */
function comeToRest(): void {
  recOff()
  showThreadStatus()
  void releaseWake()
}
