/** A token came in a link that nobody here asked for. It may only take the place of the session after a yes. */

import { t } from '@/i18n'
import { authPostAs } from '@/net/auth-api'
import { uiConfirm } from '@/ui/confirm'
import { watchIdentity } from '@/util/identity'
import { asText } from '@/util/read'
import { authOnSession } from './session'
import { isLocalMode } from './state'

/** Only for a token that the service knows, and under its account's name: agreeing wipes what is here. */
export async function askBeforeAdopting(token: string): Promise<void> {
  // It would be asked about at somebody's own server.
  if (isLocalMode()) return
  const samePerson = watchIdentity()
  const me = (await authPostAs('/auth/me', {}, token).catch(() => null))?.j
  const email = asText(me?.email)
  if (!me?.ok || me.anonymous || !email || !samePerson()) return
  const onOk = () => void authOnSession(token, { account: { email, verified: me.verified === true } })
  uiConfirm({ title: t('acct.switch.title'), body: email, okLabel: t('auth.btn.login'), unasked: true, onOk })
}
