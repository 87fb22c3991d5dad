/** The account and its push subscription. */

import { initAccount } from '@/app/account'
import { initWebPush, unsubscribePushForIdentityBoundary } from '@/app/web-push'
import { stopAudioForIdentityBoundary } from '../audio'
import { attach, nativePush } from '../blocks'
import { enforceConsentGate } from '../consent'
import { firstDayAutoOpen } from '../first-day'
import { resetLocalHistoryForIdentitySwitch, yieldToOtherTab } from '../identity'
import { NCI, NVC } from '../shell'
import { root } from '../state'

export function wireAccount(): void {
  initWebPush({ nativeOwnsTransport: NVC.owns, nativePushLogout: async () => nativePush.now?.nativePushLogout() })
  initAccount({
    setActive: (wanted) => {
      root.active = wanted
    },
    enforceConsentGate,
    clearStaged: () => attach.now?.clearStaged(),
    stopAudioForIdentityBoundary,
    unsubscribePushForIdentityBoundary,
    resetLocalHistoryForIdentitySwitch,
    yieldToOtherTab: () => void yieldToOtherTab(),
    firstDayAutoOpen,
    NVC,
    NCI,
  })
}
