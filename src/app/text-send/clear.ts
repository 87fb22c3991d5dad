/**
 * Clearing a conversation. It cannot be undone, so it never happens on hope: only the cloud's receipt deletes
 * anything here, and until it comes nothing is sent into the thread that the reset could still wipe.
 */

import { t } from '@/i18n'
import { newClientMessageId } from '@/net/message-id'
import { outboxWithdraw } from '@/net/outbox/take-back'
import { getTransportOwner, wsSendConfirmed } from '@/net/ws'
import { uiConfirm } from '@/ui/confirm'
import { setError, toast } from '@/ui/notify'
import { brainNameOf } from '@/util/brain-name'
import { watchIdentity } from '@/util/identity'
import { within } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId } from '@/wire/types'
import { activeBrain, clearBrainData, HS, renderThread } from '../thread'

export interface ClearDeps {
  ensureSession(): void
  stopVoice(): Promise<unknown>
  /** Takes back the files that are on their way into the thread. */
  callOffUpload(thread: ThreadId): void
  /** True when the epoch was new, and the thread's local data is gone. */
  applyServerResetEpoch(thread: ThreadId, epoch: number): boolean
}

interface PendingReset {
  thread: ThreadId
  settle(received: boolean): void
}

const RECEIPT_WAIT_MS = 4000
/** The pause after each of the three tries. */
const PAUSES_MS = [500, 1000, 0]
const BLOCKED_ERROR_MS = 4000
const FAILED_ERROR_MS = 6000
const DONE_TOAST_MS = 2500

let deps: ClearDeps
/** By `clientMessageId`, which all tries of one clear share. */
const pendingResets = new Map<string, PendingReset>()
/** The one among them that a native call sent, before this page was here. */
let adoptedId = ''

export function initClear(given: ClearDeps): void {
  deps = given
}

export function initNewSession({ newSessBtn }: { newSessBtn: HTMLElement }): void {
  newSessBtn.addEventListener('click', clearCurrentConversation)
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

function clearCurrentConversation(): void {
  const thread = activeBrain
  uiConfirm({
    title: t('newsess.clear_title'),
    body: t('newsess.clear_body', { name: brainNameOf(thread) }),
    okLabel: t('newsess.clear_ok'),
    danger: true,
    onOk: () => void clearConversation(thread),
  })
}

async function clearConversation(thread: ThreadId): Promise<void> {
  const samePerson = watchIdentity()
  const received = !isResetPending(thread) && (await resetWithReceipt(thread))
  // The runtime would go on trying, and clear the thread later without a word.
  if (!received && samePerson() && getTransportOwner() === 'native') await deps.stopVoice()
  if (!samePerson()) return
  if (received) forgetConversation(thread)
  else setError(t('err.not_connected_send'), FAILED_ERROR_MS)
}

async function resetWithReceipt(thread: ThreadId): Promise<boolean> {
  const id = newClientMessageId()
  const receipt = new Promise<boolean>((settle) => pendingResets.set(id, { thread, settle }))
  try {
    for (const pauseMs of PAUSES_MS) {
      if (!pendingResets.has(id)) break
      deps.ensureSession()
      const accepted = await wsSendConfirmed({ type: FRAME.NEW_SESSION, brain: thread, clientMessageId: id })
      if (await within((accepted ? RECEIPT_WAIT_MS : 0) + pauseMs, receipt, false)) return true
    }
    return false
  } finally {
    pendingResets.delete(id)
  }
}

function forgetConversation(thread: ThreadId): void {
  outboxWithdraw(thread)
  deps.callOffUpload(thread)
  clearBrainData(thread, true)
  toast(t('newsess.clear_done'), DONE_TOAST_MS)
}

function isResetPending(thread: ThreadId): boolean {
  return [...pendingResets.values()].some((reset) => reset.thread === thread)
}
