/** Threads that are being cleared. Until the cloud's receipt comes, nothing is sent that the reset could still wipe. */

import { t } from '@/i18n'
import { setError } from '@/ui/notify'
import { onWipe } from '@/util/wipe'
import type { Down, ThreadId } from '@/wire/types'
import { HS, renderThread } from '../thread'

export interface ClearDeps {
  /** True when the epoch was new, and the thread's local data is gone. */
  applyServerResetEpoch(thread: ThreadId, epoch: number): boolean
}

interface PendingReset {
  thread: ThreadId
  settle(received: boolean): void
}

const BLOCKED_ERROR_MS = 4000

let deps: ClearDeps
/** By `clientMessageId`, which all tries of one clear share. */
export const pendingResets = new Map<string, PendingReset>()
/** The one among them that a native call sent, before this page was here. */
let adoptedId = ''

export function initClear(given: ClearDeps): void {
  deps = given
}

/** The gate of every send: true, with the red line, while the thread's reset awaits its receipt. */
export function blockIfSessionResetPending(thread: ThreadId): boolean {
  const pending = isResetPending(thread)
  if (pending) setError(t('err.not_connected_send'), BLOCKED_ERROR_MS)
  return pending
}

/** The receipt of our own clear, or news of one made on another device. */
export function onSessionReset({ brain = '', clientMessageId = '', resetEpoch = 0 }: Down<'session_reset'>): void {
  const isNew = deps.applyServerResetEpoch(brain, resetEpoch)
  // In this order: told first, the sync would record the epoch, and it would no longer look new.
  if (isNew) HS.clearLine(brain, resetEpoch)
  const ours = pendingResets.get(clientMessageId)
  if (ours && ours.thread === brain) ours.settle(true)
}

export function setNativeHydratedSessionReset({ id, brain }: { id: string; brain: ThreadId }): void {
  if (pendingResets.has(id)) return
  adoptedId = id
  pendingResets.set(id, {
    thread: brain,
    settle(received) {
      clearNativeHydratedSessionReset()
      if (received) renderThread()
    },
  })
}

export function clearNativeHydratedSessionReset(): void {
  pendingResets.delete(adoptedId)
  adoptedId = ''
}

export function cancelPendingSessionResets(): void {
  for (const { settle } of pendingResets.values()) settle(false)
  pendingResets.clear()
}
onWipe('pending thread resets', cancelPendingSessionResets)

export function isResetPending(thread: ThreadId): boolean {
  return [...pendingResets.values()].some((reset) => reset.thread === thread)
}
