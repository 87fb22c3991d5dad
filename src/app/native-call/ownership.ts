/** Who has the transport. A start or an adoption claims it; only a stop that the runtime confirmed gives it back. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { queueNativeTerminalDiagnostic } from '@/net/native-terminal-rows'
import { local } from '@/net/storage'
import { reportVoiceError } from '@/net/voice-report'
import { claimNativeTransport, connectIfWanted, getTransportOwner, releaseNativeTransport } from '@/net/ws'
import { setError } from '@/ui/notify'
import { isNotImplemented } from '@/util/bridge-error'
import { nativeStopReasonKey } from '@/util/native-stop-reason'
import { isRecord } from '@/util/read'
import { micEnv, showCallEnded } from '../call'
import { nativeCallRunning } from '../call-state'
import { setConn } from '../head-status'
import { retireNativeLives } from '../playback'
import { clearNativeHydratedSessionReset } from '../text-send'
import { sendControl } from './controls'
import { createProjection } from './projection'
import { ask, type NativeCallSnapshot, readSnapshot } from './runtime'

export interface NativeCallDeps {
  /** The attachments that wait. */
  tray: HTMLElement
  onMsg(message: { data: string }): void
  /** The cloud refused the token. */
  reauth(): void
  dropInflightReplies(): void
}

/** What is known of the call for which the transport is claimed. */
export interface Call {
  /** Empty while an adoption has not found out yet. */
  uid: string
  /** The runtime's number for it: 0 until known, and above `floor`. */
  generation: number
  floor: number
  /** The thread that the runtime was last asked to carry. */
  brain: string
  /** The runtime's socket takes ordinary frames. */
  ready: boolean
  receipts: NativeCallSnapshot['receipts']
  frames: ReturnType<typeof createProjection>
  /** The runtime has reported a state of it. */
  onState?(): void
  draining?: Promise<boolean>
}

export const ERROR_MS = 9000
/** What the shell's latest start said of hold-to-talk. Not every runtime repeats it to a page that was reloaded. */
export const PICKUP_RECEIPT_KEY = 'ew_native_pickup'
const TERMINAL_SEEN_KEY = 'ew_native_terminal_seen'

export let deps: NativeCallDeps
export let call: Call | undefined

/** What is under way. */
export const pending: { start?: boolean; adoption?: Promise<boolean>; stop?: Promise<boolean> } = {}

/** Rises with every start, stop and release. */
let operation = 0
/** Holds until a stop is confirmed. */
let stopKeepOffline = false

export function setDeps(given: NativeCallDeps): void {
  deps = given
}

/** While this is true the page keeps its socket, its microphone and its audio off. */
export function owns(): boolean {
  return isBusy() || getTransportOwner() === 'native'
}

export function isBusy(): boolean {
  return Boolean(pending.start || pending.adoption || pending.stop)
}

export const pickupCapability = () => call?.receipts.pickup ?? ''
export const voiceRideCapability = () => call?.receipts.voiceRide ?? ''

/** The result is true until a start, a stop or a release comes in between. */
export function watchOperation(): () => boolean {
  const mine = operation
  return () => mine === operation
}

export function beginOperation(): () => boolean {
  operation++
  if (call) call.ready = false
  return watchOperation()
}

/** Closes the page's socket. Frames are held from now on. */
export function claim(uid: string, floor: number): Call {
  call?.frames.close()
  const frames = createProjection({
    generation: () => claimed.generation,
    thread: () => activeBrain,
    deliver: (frame) => deps.onMsg({ data: JSON.stringify(frame) }),
    ask,
    report: reportVoiceError,
    giveUp(over) {
      if (over === 'gap') setError(t('err.not_connected_send'), ERROR_MS)
      void stop(true)
    },
  })
  const { receipts } = readSnapshot({})
  const claimed: Call = { uid, generation: 0, floor, brain: 'assistant', ready: false, receipts, frames }
  call = claimed
  claimNativeTransport(sendControl)
  return claimed
}

/** True once the runtime has confirmed it. Otherwise the claim stays: the runtime may still be connected. */
export function stop(keepOffline: boolean): Promise<boolean> {
  beginOperation()
  pending.start = false
  stopKeepOffline ||= keepOffline
  const stopping = call
  pending.stop ??= confirmNativeStopped().then((answered) => {
    pending.stop = undefined
    // Its own report of the end is as good as an answer.
    const confirmed = answered || (stopping !== undefined && call === undefined)
    if (confirmed) endCall(false)
    else {
      reportVoiceError('native_call_stop_unconfirmed')
      setError(t('err.not_connected_send'), ERROR_MS)
    }
    return confirmed
  })
  return pending.stop
}

/** The runtime is known to have stopped. */
export function endCall(keepOffline: boolean): void {
  finishOwnership(keepOffline || stopKeepOffline)
  if (!pending.stop) stopKeepOffline = false
  if (nativeCallRunning) showCallEnded()
}

/** The runtime says that its call is over. True when it was refused the token, and the sign-in gate takes over. */
export function endWith(snapshot: NativeCallSnapshot, tell = true): boolean {
  const { reason, generation } = snapshot
  const first = isFirstSight(snapshot)
  // One that was dealt with before must not keep the next sign-in off the line.
  const refused = first && isAuthEnd(reason)
  endCall(refused)
  if (refused) deps.reauth()
  else if (first && tell && !/^(user|interruption-no-resume|auth.*)?$/.test(reason)) {
    queueNativeTerminalDiagnostic({ reason }, generation)
    setError(t(nativeStopReasonKey(reason, micEnv()) ?? 'err.mic_failed', { msg: reason }), ERROR_MS)
  }
  return refused
}

export function isAuthEnd(reason: string): boolean {
  return /^auth(-|$)/.test(reason)
}

export function finishOwnership(keepOffline: boolean): void {
  operation++
  pending.start = false
  call?.frames.close()
  call = undefined
  clearNativeHydratedSessionReset()
  if (getTransportOwner() === 'native') {
    releaseNativeTransport()
    deps.dropInflightReplies()
    retireNativeLives()
    setConn(keepOffline ? 'offline' : 'connecting')
  }
  if (!keepOffline) connectIfWanted()
}

/** A stop that failed or was not answered is never taken for one, unless the status says so. */
async function confirmNativeStopped(): Promise<boolean> {
  const stopped = await ask('stopCall')
  const status = await ask('getStatus')
  if (status.ok && isRecord(status.value)) return !readSnapshot(status.value).active
  return stopped.ok || (isNotImplemented(stopped.error) && !status.ok && isNotImplemented(status.error))
}

/** Its event, a drain and the page after a reload may all come upon the same end. */
function isFirstSight({ runtimeId, uid, generation, reason }: NativeCallSnapshot): boolean {
  if (!runtimeId) return true
  const key = [runtimeId, 'uid', uid, generation, reason].join(':')
  const first = local.get(TERMINAL_SEEN_KEY) !== key
  local.set(TERMINAL_SEEN_KEY, key)
  return first
}
