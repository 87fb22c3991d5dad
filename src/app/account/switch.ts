/** Switching to a remembered account: the service is asked about its token first, and only then is it committed. */

import { t } from '@/i18n'
import {
  needsPassword,
  type RememberedAccount,
  readAccounts,
  renewAccountToken,
  renewedToken,
  sameAccount,
} from '@/net/account-store'
import { type AuthReply, authPostAs } from '@/net/auth-api'
import { setRowBusy } from '@/ui/account-rows'
import { authMsg, isAuthGateOpen } from '@/ui/auth-gate'
import { toast } from '@/ui/notify'
import { chatOpen, currentTab } from '@/ui/tabnav'
import { attemptAsync } from '@/util/attempt'
import { watchIdentity } from '@/util/identity'
import { asText } from '@/util/read'
import { dropToken, forget } from './remembered'
import { authOnSession } from './session'
import { askForPassword, openEmptyForm } from './sign-in'
import { watchTransition } from './state'

const NOTICE_MS = 3000
const FAILURE_MS = 3500

/** The tapped key while its switch is under way and still wanted. */
let switching: HTMLElement | undefined

export async function switchTo(account: RememberedAccount, key: HTMLElement): Promise<void> {
  if (switching) return
  if (needsPassword(account)) return askAgain(account)
  switching = key
  setRowBusy(key, true)
  authMsg('')
  await attemptAsync('switch', () => probeAndCommit(account, () => switching === key))
  if (switching === key) switching = undefined
  setRowBusy(key, false)
}

/** For somebody who is not on the list. A switch that takes its time must not take the form from under their hands. */
export function useAnotherAccount(): void {
  switching = undefined
  openEmptyForm('login')
}

export function forgetOnDevice(account: RememberedAccount): void {
  forget(account)
  say(t('acct.switch.forgotten', { email: account.email }), NOTICE_MS)
}

async function probeAndCommit(account: RememberedAccount, notCalledOff: () => boolean): Promise<void> {
  let { token } = account
  // "Forget" and turning remember-me off both take the token out of the list, and that calls the switch off.
  const isListed = () => readAccounts().some((row) => sameAccount(row, account) && row.token === token)
  const stillWanted = () => notCalledOff() && isListed()
  const samePerson = watchIdentity()
  const nothingBegan = watchTransition()

  const reply = await authPostAs('/auth/me', {}, token).catch(() => null)
  if (!samePerson() || !nothingBegan() || !stillWanted()) return
  if (isTalking()) return sayFailed()
  if (reply && isRefused(reply, account)) return askAgain(account)
  if (reply?.status !== 200 || reply.j.ok !== true) return sayFailed()

  const renewed = renewedToken(reply.j, token)
  if (renewAccountToken(account, token, renewed)) token = renewed
  const email = asText(reply.j.email)
  const commit = authOnSession(token, {
    account: { email, verified: Boolean(reply.j.verified) },
    stillWanted: () => stillWanted() && !isTalking(),
  })
  const nothingTookOver = watchTransition()
  if (await commit.catch(() => false)) say(t('acct.switch.done', { email }), NOTICE_MS, 'ok')
  else if (nothingTookOver() && stillWanted()) sayFailed()
}

function isRefused({ status, j }: AuthReply, account: RememberedAccount): boolean {
  if (status !== 200 || j.ok !== true) return status === 401
  const somebodyElse = j.uid && account.uid && j.uid !== account.uid
  return Boolean(j.anonymous || !j.email || somebodyElse)
}

function askAgain(account: RememberedAccount): void {
  dropToken(account)
  askForPassword(account.email)
}

/** Somebody who has gone on into a conversation would write half of it as another person. */
function isTalking(): boolean {
  return !isAuthGateOpen() && currentTab() === 'chat' && chatOpen()
}

function sayFailed(): void {
  say(t('acct.switch.fail'), FAILURE_MS, 'err')
}

/** A toast would be hidden behind the open gate. */
function say(text: string, toastMs: number, kind?: 'err' | 'ok'): void {
  if (isAuthGateOpen()) authMsg(text, kind)
  else toast(text, toastMs)
}
