/** What stands behind the settings and the projects key, the pairing sheet's news, and what keeps the app at hand. */

import { wsSendForCurrentIdentity } from '@/app/account'
import { applyLang } from '@/app/lang'
import { onLangChange } from '@/app/on-lang'
import { APPVER } from '@/app-version'
import { LANG_KEY } from '@/i18n'
import { hasArrived } from '@/net/arrival'
import { authPost } from '@/net/auth-api'
import { makeGmailApi } from '@/net/gmail-api'
import { local } from '@/net/storage'
import { mountHomeKey } from '@/ui/cosmos-entry'
import { openFeedback } from '@/ui/feedback'
import { openMyApis } from '@/ui/my-apis'
import { openProjects } from '@/ui/projects'
import { mayFail } from '@/util/attempt'
import { hasShellPlugin, shellPlugin } from '@/util/native-shell'
import { applySwPolicy } from '@/util/sw-policy'
import { FRAME } from '@/wire/frames'
import { renderLocalAgent } from '../dashboard/pairing'
import { root } from '../state'

export { refreshMyApis } from '@/ui/my-apis'
export { openProjects }

export function wire(): void {
  onLangChange(followDashboard)
  addEventListener('storage', followLang)
  mountHomeKey('cosmos-projects', 'folder', 'proj.entry', openProjects)
  // Not earlier: on a first visit the worker fetches the whole app. Under `npm run dev` it would hide every change.
  if (import.meta.env.PROD) applySwPolicy(navigator, window)
}

/** Another tab of this device has changed its language. What stands by now counts: this one may have done so, too. */
function followLang({ key }: StorageEvent): void {
  if (key === LANG_KEY) applyLang(local.get(LANG_KEY) ?? '')
}

export function followDashboard(): void {
  if ('localAgent' in root.dash) renderLocalAgent(root.dash.localAgent)
}

export function onApis(): void {
  const { gmailStatus } = makeGmailApi({ openOAuthUrl: (url) => void openOAuthUrl(url) })
  openMyApis({ getList: () => root.myApisList, catalog: readCatalog, gmailStatus })
}

export function onFeedback(): void {
  openFeedback(sendFeedback)
}

async function sendFeedback(text: string): Promise<boolean> {
  return (await wsSendForCurrentIdentity({ type: FRAME.USER_FEEDBACK, text, ver: APPVER })) && hasArrived()
}

async function readCatalog(): Promise<unknown[] | undefined> {
  const { ok, items } = (await mayFail('mcp', () => authPost('/mcp/catalog', {}, true)))?.j ?? {}
  return ok === true && Array.isArray(items) ? items : undefined
}

async function openOAuthUrl(url: string): Promise<void> {
  const overTheApp = () =>
    shellPlugin('Browser')
      ?.open?.({ url })
      .then(() => true)
  if (!hasShellPlugin('Browser') || !(await mayFail('mail link', overTheApp))) open(url, '_blank', 'noopener')
}
