/** Inside the iPhone shell: notifications on the lock screen. */

import { ACCT, isLeaving, isLoggedIn } from '@/app/account'
import { initNativePush } from '@/net/native-push'
import { openFromNotification } from '@/ui/tabnav'

export { nativePushLogout, nativePushOnDash as followDashboard } from '@/net/native-push'

export function wire(): void {
  initNativePush({ open: openFromNotification, identity: () => (isLoggedIn() && !isLeaving() ? ACCT.email : '') })
}
