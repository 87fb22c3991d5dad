/**
 * The new-topic key clears the open conversation. It cannot be undone, so it never happens on hope: only the cloud's
 * receipt deletes anything here.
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
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { isResetPending, pendingResets } from './text-send'
import { activeBrain, clearBrainData } from './thread'

interface NewTopicDeps {
  ensureSession(): void
  stopVoice(): Promise<unknown>
  /** Takes back the files that are on their way into the thread. */
  callOffUpload(thread: ThreadId): void
}

const RECEIPT_WAIT_MS = 4000
/** The pause after each of the three tries. */
const PAUSES_MS = [500, 1000, 0]
const FAILED_ERROR_MS = 6000
const DONE_TOAST_MS = 2500

let deps: NewTopicDeps

export function initNewTopic(given: NewTopicDeps): void {
  deps = given
}

export function clearCurrentConversation(): void {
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
