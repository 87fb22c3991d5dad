/** Inside the shells: which one is installed, and on Android the offer of a newer one. */

import { initShellUpdate } from '@/ui/shell-update'

export { shellVerSuffix } from '@/ui/shell-update'

export function wire(): void {
  void initShellUpdate()
}
