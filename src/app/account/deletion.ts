/** Deleting the account. The app never says that it is gone, and never signs out, before the service has said so. */

import { t } from '@/i18n'
import { type AuthReply, authPost } from '@/net/auth-api'
import { authMsg, isAuthGateOpen } from '@/ui/auth-gate'
import { uiConfirm } from '@/ui/confirm'
import { setError, toast } from '@/ui/notify'
import { watchIdentity } from '@/util/identity'
import { asList } from '@/util/read'
import { sleep } from '@/util/wait'
import { forget, leaving } from './remembered'
import { doLogout } from './session'
import { isLoggedIn } from './state'

/** While the service hands over to a new process, the account briefly belongs to neither. */
const HANDOVER_MAX_MS = 120_000
const HANDOVER_RETRY_MS = 1500
const PROGRESS_MS = 4000
const DONE_MS = 3500
const REFUSED_MS = 12_000
const UNANSWERED_MS = 8000

/** True while a request of the person who is here is under way. */
let underWay = () => false

export function askToDelete(): void {
  uiConfirm({
    title: t('auth.delete_account.title'),
    body: t('auth.delete_account.body'),
    okLabel: t('auth.delete_account.confirm'),
    danger: true,
    onOk: () => void doDeleteAccount(),
  })
}

export async function doDeleteAccount(): Promise<void> {
  if (underWay()) return
  const samePerson = watchIdentity()
  const who = leaving()
  underWay = samePerson
  const reply = await requestDeletion(samePerson)
  if (underWay === samePerson) underWay = () => false

  if (reply?.status === 200 && reply.j.ok) {
    // Whoever is here now: the service closes the socket, and the wipe that follows may beat its own reply.
    forget(who)
    if (samePerson()) {
      toast(t('auth.delete_account.done'), DONE_MS)
      await doLogout()
    }
    // The wipe takes the toast with it, and the gate would cover it anyway.
    if (isAuthGateOpen() && !isLoggedIn()) authMsg(t('auth.delete_account.done'), 'ok')
    return
  }
  if (!samePerson()) return
  if (!reply) return sayFailed(t('auth.delete_account.unavailable'), UNANSWERED_MS)
  console.warn(`[delete-account] status=${reply.status} error=${reply.j.error}`)
  sayFailed(deleteFailText(reply), REFUSED_MS)
}

/** The service deletes in steps and goes on when one fails; the question is whether the account itself went. */
export function deleteFailText({ status, j }: AuthReply): string {
  if (status !== 500 || j.error !== 'delete_incomplete') return t('auth.delete_account.unavailable')
  const accountRemains = !j.alreadyDeleted && asList(j.failedSteps).includes('deleteAccount')
  return t(accountRemains ? 'auth.delete_account.retry' : 'auth.delete_account.partial')
}

async function requestDeletion(samePerson: () => boolean): Promise<AuthReply | null> {
  const deadline = Date.now() + HANDOVER_MAX_MS
  while (samePerson()) {
    toast(t('auth.delete_account.progress'), PROGRESS_MS)
    const reply = await authPost('/auth/delete', { confirm: true }, true).catch(() => null)
    const handingOver = reply?.status === 503 && (reply.j.reason === 'handover' || reply.j.reason === 'draining')
    if (!handingOver || Date.now() >= deadline) return reply
    await sleep(HANDOVER_RETRY_MS)
  }
  return null
}

/** The error line is small and far from the row that was tapped; the toast is not overlooked. */
function sayFailed(text: string, ms: number): void {
  setError(text, ms)
  toast(text, ms)
}
