/** From the tap to a call that the runtime carries. Any wait may be overtaken by a stop or another start. */

import { getCurLang } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { backendToken, ensureBackendToken, getBackend, wsUrl } from '@/net/backend'
import { type NativeStartFailStep, queueNativeStartFailDiagnostic } from '@/net/native-terminal-rows'
import { outboxFollowCall, outboxHoldsRecording } from '@/net/outbox'
import { local } from '@/net/storage'
import { reportVoiceError } from '@/net/voice-report'
import { setWebAudioNativeClaimPending } from '@/ui/audio-context'
import { bridgeCodeReason, isNotImplemented, startFailDetail } from '@/util/bridge-error'
import { askShell, shellPlugin } from '@/util/native-shell'
import { createStartClock } from '@/util/native-start-clock'
import type { NativeStartFailure } from '@/util/native-stop-reason'
import { asRecord, asText, isRecord } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { waitWhile } from '@/util/wait'
import { CALLPTT } from '../call'
import { nativeCallRunning } from '../call-state'
import { quiesceWebAudioForNative } from '../playback'
import { listen } from './events'
import {
  beginOperation,
  type Call,
  call,
  claim,
  deps,
  finishOwnership,
  isAuthEnd,
  PICKUP_RECEIPT_KEY,
  pending,
  stop,
  watchOperation,
} from './ownership'
import { ask, PLUGIN, readSnapshot } from './runtime'

interface Failure {
  step: NativeStartFailStep
  detail?: string
  error?: unknown
  timeout?: boolean
}

/** Without a line the runtime will not get far either, and says so. */
const RECORDINGS_MS = 8000
const LOCAL_IDENTITY_KEY = 'ew_native_local_identity'

let startFailure: NativeStartFailure | null = null

/** False when no native call runs and the page may listen itself. After any other failure it throws. */
export async function start(stillWanted: () => boolean): Promise<boolean> {
  await pending.adoption
  if (call && nativeCallRunning) return true
  startFailure = null
  const plugin = shellPlugin(PLUGIN)
  if (!plugin?.startCall) return decline('plugin_missing', plugin ? 'no_startcall' : 'no_plugin')

  const listening = await listen()
  await pending.stop
  if (!stillWanted()) return false
  if (!listening.ok) {
    if (isNotImplemented(listening.error)) return decline('unsupported', 'no_listener')
    decline('listener_timeout', startFailDetail(listening))
    throw listening.error ?? new Error('Native listener bridge timeout')
  }

  const current = beginOperation()
  pending.start = true
  const outcome = await takeTheCall(current).catch((error): Failure => ({ step: 'start_exception', error }))
  if (current()) return typeof outcome === 'boolean' ? outcome : fail(outcome)
  // The runtime ended it by itself. A call in the page, which a locked screen ends, must not take its place unsaid.
  return stillWanted() && fail(typeof outcome === 'boolean' ? { step: 'startcall_failed' } : outcome)
}

/** Once: why the last start failed. */
export function takeStartFailure(): NativeStartFailure | null {
  const failure = startFailure
  startFailure = null
  return failure
}

async function takeTheCall(current: () => boolean): Promise<boolean | Failure> {
  await ensureBackendToken()
  if (!current()) return false
  const { url, uid } = credential()
  if (!url || !uid) return { step: 'token_no_uid', error: new Error('Missing native voice credential') }

  const status = await ask('getStatus')
  if (!current()) return false
  if (!status.ok) return { step: 'status_timeout', ...status }
  if (!url.startsWith('wss:')) {
    pending.start = false
    return decline('ws_not_wss', 'ws')
  }

  // The runtime takes lines from the page, but no recordings: those would arrive after what is said in the call.
  await waitWhile(() => outboxHoldsRecording() && current(), RECORDINGS_MS)
  if (!current()) return false

  const quiet = await quiesceWebAudioForNative()
  setWebAudioNativeClaimPending(false)
  if (!current()) return false
  if (!quiet) return { step: 'webaudio_busy', error: new Error('Web audio owner did not stop') }

  const claimed = claim(uid, readSnapshot(status.value).generation)
  const clock = createStartClock()
  claimed.onState = clock.arm
  const order = { url, brain: uplinkBrain(), lang: getCurLang(), uid, pickup: CALLPTT.mode() }
  const answer = await clock.wait(askShell(PLUGIN, 'startCall', order))
  if (!answer.ok) return { step: answer.timeout ? 'startcall_timeout' : 'startcall_failed', ...answer }
  if (current()) return accept(claimed, answer.value)

  // Nobody wants what has just started. A later start has replaced it, and that one must be left alone.
  const replaced = pending.start || (call !== undefined && call !== claimed)
  if (!replaced) await stop(false)
  return false
}

function accept(claimed: Call, answer: unknown): true | Failure {
  const { native, state, uid, generation, receipts } = readSnapshot(answer)
  const flaw =
    (!isRecord(answer) && 'no_reply') ||
    (!native && 'not_native') ||
    (state !== 'ready' && `state_${state || 'empty'}`) ||
    (uid !== claimed.uid && 'uid_mismatch') ||
    (generation <= claimed.floor && 'stale_generation')
  if (flaw) {
    const error = new Error('Native voice did not reach authenticated identity-ready state')
    return { step: 'startcall_bad_reply', detail: flaw, error }
  }
  Object.assign(claimed, { generation, receipts, ready: true })
  local.set(PICKUP_RECEIPT_KEY, receipts.pickup)
  pending.start = false
  claimed.frames.hydrate()
  outboxFollowCall()
  return true
}

async function fail(failure: Failure): Promise<false> {
  const current = watchOperation()
  const { step, detail = startFailDetail(failure), error = new Error('Native start bridge failed') } = failure
  const unsupported = isNotImplemented(error)
  decline(unsupported ? 'unsupported' : step, detail, bridgeCodeReason(error))
  if (unsupported) {
    finishOwnership(false)
    return false
  }

  // Before the stop, which would write "user" over it.
  const reason = await reasonOfEnd()
  if (!current()) return false
  if (reason && startFailure) startFailure.reason = reason
  if (isAuthEnd(reason)) deps.reauth()
  if (!current()) return false

  await stop(isAuthEnd(reason))
  reportVoiceError('native_call_start_fail', { name: asText(asRecord(error).name) })
  throw error
}

async function reasonOfEnd(): Promise<string> {
  if (!call) return ''
  const { uid, floor } = call
  const status = await ask('getStatus')
  const last = readSnapshot(status.ok && status.value)
  return !last.active && last.terminal && last.uid === uid && last.generation > floor ? last.reason : ''
}

function decline(step: NativeStartFailStep, detail: string, reason = ''): false {
  startFailure = { step, detail, reason }
  queueNativeStartFailDiagnostic(step, detail)
  return false
}

/** The user's own server knows no accounts: there a name of this installation tells our call from another. */
function credential(): { url: string; uid: string } {
  const url = wsUrl()
  if (getBackend()?.mode !== 'local') return { url, uid: tokenIdentity(backendToken()) }
  let uid = local.get(LOCAL_IDENTITY_KEY) ?? ''
  if (!/^local_[\w-]{20,80}$/.test(uid)) {
    const digits = Array.from(crypto.getRandomValues(new Uint8Array(18)), (byte) => byte.toString(36).padStart(2, '0'))
    uid = `local_${digits.join('')}`
    local.set(LOCAL_IDENTITY_KEY, uid)
  }
  return { url: url && `${url}&native_uid=${uid}`, uid }
}
