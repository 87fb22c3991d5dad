/** The runtime outlives the page and runs while it is frozen. Here the page learns what happened meanwhile. */

import { activeBrain } from '@/net/active-brain'
import { backendToken, ensureBackendToken } from '@/net/backend'
import { reportClientError } from '@/net/client-error'
import { collectNativeTerminalDiagnostics } from '@/net/native-terminal-rows'
import { outboxFollowCall } from '@/net/outbox'
import { local } from '@/net/storage'
import { reportVoiceError } from '@/net/voice-report'
import { getTransportOwner } from '@/net/ws'
import { pauseSilencer } from '@/ui/silencer'
import { attemptAsync } from '@/util/attempt'
import { isNotImplemented } from '@/util/bridge-error'
import type { Settled } from '@/util/native-start-clock'
import { tokenIdentity } from '@/util/token-identity'
import { blockIfNoConsent, blockIfNotLoggedIn } from '../account'
import { CALLPTT, showAdoptedCall } from '../call'
import { nativeCallRunning } from '../call-state'
import { setPickup } from './controls'
import { listen } from './events'
import {
  type Call,
  call,
  claim,
  endWith,
  finishOwnership,
  isBusy,
  PICKUP_RECEIPT_KEY,
  pending,
  stop,
  watchOperation,
} from './ownership'
import { ask, type NativeCallSnapshot, readSnapshot } from './runtime'
import { applyNativeSnapshotState } from './status'

const RECLAIM_WAIT_MS = 2500

/** At the page's start: adopts a call that survived the reload, or ends it. True when the page must not connect. */
export function bootstrap(): Promise<boolean> {
  pending.adoption ??= attemptAsync('native-call', adopt)
    .then(async (settled) => settled ?? !(await stop(false)))
    .finally(() => {
      pending.adoption = undefined
    })
  return pending.adoption
}

/** The page is in sight again. True when the call's state was refreshed, or its end dealt with. */
export async function drain(): Promise<boolean> {
  const draining = call
  if (isBusy() || !draining?.generation) return pending.adoption ?? false
  draining.draining ??= catchUp(draining).finally(() => {
    draining.draining = undefined
  })
  return draining.draining
}

/** Before a voice message: takes back a claim that nobody holds any more. True when the page has the transport. */
export async function reclaimIfIdle(): Promise<boolean> {
  const hasOwner = () => nativeCallRunning || isBusy()
  if (getTransportOwner() !== 'native') return true
  if (hasOwner()) return false
  const status = await ask('getStatus', undefined, RECLAIM_WAIT_MS)
  if (hasOwner() || (status.ok && readSnapshot(status.value).active)) return false
  finishOwnership(false)
  const why = status.ok ? 'status_idle' : status.timeout ? 'status_timeout' : 'status_error'
  reportClientError('voice_transport_reclaimed', { message: `reclaim ${why}`, flags: `why=${why}` })
  return true
}

/** Nothing when what runs there cannot be adopted, and must be stopped. */
async function adopt(): Promise<boolean | undefined> {
  const claimed = claim('', 0)
  const current = watchOperation()
  pauseSilencer()
  const listening = await listen()
  const answer = listening.ok ? await readRuntime() : listening
  if (!answer.ok) return isNotImplemented(answer.error) ? letGo() : undefined
  await ensureBackendToken()
  if (!current()) return undefined

  const first = answer.value
  const candidate = { uid: tokenIdentity(backendToken()), generation: first.generation }
  if (!first.active) return isOf(candidate, first) ? endWith(first) : letGo()
  if (blockIfNotLoggedIn() || blockIfNoConsent() || !runsAs(candidate, first)) return undefined

  // From here on its events count. A second reading covers the moment in which they did not.
  Object.assign(claimed, candidate, { brain: first.brain || activeBrain })
  const again = await readRuntime()
  if (!current() || !again.ok) return undefined
  const second = again.value
  if (!second.active && isOf(claimed, second)) return endWith(second)
  if (!runsAs(claimed, second)) return undefined

  const pickup = second.receipts.pickup || (local.get(PICKUP_RECEIPT_KEY) ?? '')
  claimed.receipts = { ...second.receipts, pickup }
  showAdoptedCall(pickup)
  // Whoever held the key as the page went has let go of it unheard, and the microphone would stay open.
  if (CALLPTT.isPtt()) void setPickup({ mode: CALLPTT.mode(), holding: false, cancel: false })
  claimed.frames.hydrate([...first.frames, ...second.frames])
  applyNativeSnapshotState(claimed, second)
  outboxFollowCall()
  return true
}

function letGo(): false {
  finishOwnership(false)
  return false
}

async function catchUp(running: Call): Promise<boolean> {
  const current = watchOperation()
  running.frames.hold()
  const answer = await readRuntime()
  if (current() && answer.ok && !answer.value.active && isOf(running, answer.value)) {
    endWith(answer.value)
    return true
  }
  if (current() && answer.ok && runsAs(running, answer.value)) {
    running.frames.hydrate(answer.value.frames)
    applyNativeSnapshotState(running, answer.value)
    return true
  }
  running.frames.discard()
  if (current()) {
    reportVoiceError(answer.ok ? 'native_drain_identity_mismatch' : 'native_drain_timeout')
    await stop(answer.ok)
  }
  return false
}

/** An older runtime keeps no frames, and has only its status to give. */
async function readRuntime(): Promise<Settled<NativeCallSnapshot>> {
  let answer = await ask('drainEvents')
  if (!answer.ok && isNotImplemented(answer.error)) answer = await ask('getStatus')
  if (!answer.ok) return answer
  const value = readSnapshot(answer.value)
  const acknowledge = (sequence: number) => void ask('ackTerminalDiagnostics', { sequence })
  collectNativeTerminalDiagnostics(value.terminalDiagnostics, acknowledge)
  return { ok: true, value }
}

function isOf({ uid, generation }: Pick<Call, 'uid' | 'generation'>, snapshot: NativeCallSnapshot): boolean {
  return uid !== '' && generation > 0 && snapshot.uid === uid && snapshot.generation === generation
}

function runsAs(ours: Pick<Call, 'uid' | 'generation'>, snapshot: NativeCallSnapshot): boolean {
  const { active, frames } = snapshot
  return active && isOf(ours, snapshot) && frames.every((frame) => frame._nativeGeneration === ours.generation)
}
