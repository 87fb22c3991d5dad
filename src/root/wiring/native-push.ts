/** Inside the iPhone shell: notifications on the lock screen. */

import { ACCT, isLeaving, isLoggedIn } from '@/app/account'
import { initNativePush, nativePushOnDash } from '@/net/native-push'
import { openFromNotification } from '@/ui/tabnav'
import { root } from '../state'

export { nativePushLogout, nativePushOnDash } from '@/net/native-push'

export function wire(): void {
  initNativePush({ open: openFromNotification, identity: () => (isLoggedIn() && !isLeaving() ? ACCT.email : '') })
  nativePushOnDash(root.dash)
}
