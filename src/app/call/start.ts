/** From the tap to listening. Any wait may be overtaken by a stop or another tap: the generation tells. */

import { getCurLang, t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import {
  type CallBlockedReason,
  flushNativeTerminalDiagnostics,
  queueCallBlockedDiagnostic,
} from '@/net/native-terminal-diagnostics'
import { ensureCtx, resumeIfNeeded } from '@/ui/audio-context'
import { setError } from '@/ui/notify'
import { keepAwake, releaseWake, unlockSilencer } from '@/ui/silencer'
import { speakGateForCall } from '@/ui/speak-toggle'
import { mayFail } from '@/util/attempt'
import { startFailMessage } from '@/util/native-stop-reason'
import { asRecord, asText, messageOf } from '@/util/read'
import { blockIfNoConsent, blockIfNotLoggedIn, isLeaving } from '../account'
import {
  bumpVoiceStartGeneration,
  nativeCallRunning,
  running,
  setCallThread,
  setNativeCallRunning,
  setRunning,
  setStarting,
  setWasRunning,
  starting,
  voiceStartGeneration,
} from '../call-state'
import { setStatus } from '../head-status'
import { complainOfMic, endMicComplaint, refreshMics } from '../mic'
import { NA } from '../platform'
import { armCallSilenceWatch } from './deafness'
import { deps, micEnv } from './deps'
import { callStatusText, updateOrb } from './phase'
import { CALLPTT } from './pickup'
import { pttCancelRec } from './push-to-talk'
import { stopForBackground, stopIfBlocked, stopVoice } from './stop'
import { closeWebCall, openWebCall } from './web-call'

/** An impatient second tap is ignored for this long. After that the start counts as stuck, and begins again. */
const START_GRACE_MS = 3500
const FALLBACK_NOTICE_MS = 12_000

let startBeganAt = 0

/** Never fails: what goes wrong is said on the error line. */
export async function startVoice(): Promise<void> {
  if (blockIfNotLoggedIn()) return noteCallBlocked('not_logged_in')
  if (blockIfNoConsent(() => void startVoice())) return noteCallBlocked('no_consent')
  if (!(await speakGateForCall(activeBrain))) return noteCallBlocked('speak_off')
  // A sign-out has stopped the audio by now, and would not do so again.
  if (isLeaving() || blockIfNotLoggedIn()) return noteCallBlocked('not_logged_in')
  if (blockIfNoConsent()) return noteCallBlocked('no_consent')
  if (running) return noteCallBlocked('already_running')
  if (starting && Date.now() - startBeganAt < START_GRACE_MS) return noteCallBlocked('starting_grace')
  const stuck = starting
  if (stuck) noteCallBlocked('starting_forced_reset')

  const generation = bumpVoiceStartGeneration()
  setCallThread(activeBrain)
  closeWebCall()
  pttCancelRec()
  setStarting(true)
  startBeganAt = Date.now()
  updateOrb()
  // Safari wants a tap for it, and that is over by the time the microphone is granted.
  keepAwake()
  try {
    if (stuck && deps.NVC.owns()) await mayFail('call', () => deps.NVC.stop(false))
    if (overtaken(generation)) return
    const native = await deps.NVC.start(() => generation === voiceStartGeneration)
    if (overtaken(generation)) return
    if (!native) await startWebCall(generation)
    else if (deps.NVC.owns()) goLive({ native, pickup: deps.NVC.pickupCapability() })
  } catch (error) {
    if (!overtaken(generation)) failStart(error)
  } finally {
    if (generation === voiceStartGeneration) {
      setStarting(false)
      updateOrb()
      if (!running) releaseWake()
    }
  }
}

/** A start that slept may be stuck, so the next tap begins again. Until then it goes on, and the button says so. */
export function endStartGrace(): void {
  startBeganAt = 0
}

/** The shell's call has outlived a reload, and with it the way in which it picks up the voice. */
export function showAdoptedCall(pickup: string): void {
  setRunning(true)
  setNativeCallRunning(true)
  setStarting(false)
  CALLPTT.callStarted({ native: true, pickup })
  updateOrb()
  keepAwake()
}

async function startWebCall(generation: number): Promise<void> {
  // The native attempt may have cost the login, and with it the consent.
  if (blockIfNotLoggedIn()) return noteCallBlocked('not_logged_in_native')
  if (blockIfNoConsent()) return noteCallBlocked('no_consent_native')

  const fellBack = deps.NVC.takeStartFailure() !== null
  const keepAlive = deps.CALLKA.available()
  const warnOfFallback = () => setError(t('voicecall.native_fallback'), FALLBACK_NOTICE_MS)
  if (fellBack) {
    noteCallBlocked('native_fallback')
    if (!keepAlive) warnOfFallback()
    void flushNativeTerminalDiagnostics()
  }

  setStatus({ key: 'voicecall.starting' })
  deps.ensureSession()
  // All sound wakes now, while the tap still counts. Listening does not have to wait for what plays.
  const listening = openWebCall(generation).listen()
  void resumeIfNeeded()
  unlockSilencer()
  await listening
  if (overtaken(generation) || stopIfBlocked()) return

  // An iPhone may halt the context as it opens the microphone. While that is open it lets one start without a tap.
  ensureCtx()
  NA.recOn()
  goLive()
  if (keepAlive) {
    // Android grants the service only to an app that already holds the microphone.
    void deps.CALLKA.start({ lang: getCurLang() }).then((held) => {
      if (held || generation !== voiceStartGeneration) return
      if (fellBack) warnOfFallback()
      if (document.hidden) stopForBackground()
    })
  } else if (document.hidden) stopForBackground()
}

function goLive({ native = false, pickup = '' } = {}): void {
  setRunning(true)
  setNativeCallRunning(native)
  setWasRunning(false)
  CALLPTT.callStarted({ native, pickup })
  setStatus(callStatusText())
  endMicComplaint()
  armCallSilenceWatch(native)
  void refreshMics()
}

function failStart(error: unknown): void {
  console.warn('[call]', error)
  void stopVoice()
  const failure = { name: asText(asRecord(error).name), msg: messageOf(error), env: micEnv() }
  const { key, vars, ms } = startFailMessage({ ...failure, nativeFail: deps.NVC.takeStartFailure() })
  complainOfMic(t(key, vars), ms)
}

function overtaken(generation: number): boolean {
  if (generation === voiceStartGeneration) return false
  noteCallBlocked('stale_generation')
  return true
}

/** Queued, not sent: when the call button seems to do nothing, a dead line is the likeliest reason. */
function noteCallBlocked(reason: CallBlockedReason): void {
  const flags = { run: running, nat: nativeCallRunning, st: starting, own: deps.NVC.owns() }
  const state = Object.entries(flags).map(([name, on]) => name + Number(on))
  queueCallBlockedDiagnostic(reason, state.join('_'))
}
