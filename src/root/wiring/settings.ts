/** The "Me" tab: which block stands behind each row of the settings page. */

import {
  ACCT,
  accountSwitcher,
  confirmDeleteAccount,
  fetchGate,
  isLoggedIn,
  onAccountChange,
  onLogoutClick,
  openLoginGate,
  openVerifyGate,
} from '@/app/account'
import { showLangRows } from '@/app/lang'
import { onLangChange } from '@/app/on-lang'
import { openPrivacyDoc } from '@/app/platform'
import { getBackend } from '@/net/backend'
import { wsSend } from '@/net/ws'
import { pullDashOnShow } from '@/ui/dash-pull'
import { byId } from '@/ui/dom'
import { initMeTab, syncMeTab } from '@/ui/metab'
import { mayFail } from '@/util/attempt'
import { call, me, nativeUpdate, ownKey, work } from '../blocks'
import { showConsent } from '../consent'
import { getComputers } from '../roster'
import { root } from '../state'

export function wireSettings(): void {
  initMeTab(byId('tabpane-me'), {
    getAccount: () => (isLoggedIn() ? ACCT : null),
    getComputerCount: () => (root.dash.type || root.dash.computers ? getComputers().length : null),
    statusVoiceOff: () => root.dash.statusVoiceOff === true,
    showLangRows,
    accountSwitcher,
    fetchSwitcher: fetchGate,
    openLoginGate,
    openVerifyGate,
    openMessages: () => work.use((block) => block.openMessages()),
    reviewConsent: () => showConsent(true),
    confirmDeleteAccount,
    openDocument: openPrivacyDoc,
    onLogoutClick,
    onProjects: () => me.use((block) => block.openProjects()),
    usesOwnKey: () => getBackend()?.mode === 'byo',
    openUsageSource: () => ownKey.use((block) => block.openUsageSource()),
    onApis: () => me.use((block) => block.onApis()),
    onFeedback: () => me.use((block) => block.onFeedback()),
    shellVerSuffix: () => nativeUpdate.now?.shellVerSuffix() ?? '',
    onSettings() {
      pullDashOnShow(wsSend)
      return mayFail('settings', async () => (await call.load()).refreshMics())
    },
  })
  onAccountChange(syncMeTab)
  onLangChange(syncMeTab)
}
