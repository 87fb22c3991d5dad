/** The wipe by itself, without the sign-in or sign-out around it. */

import { resetLocalHistoryForIdentitySwitch } from '@/root/identity'
import { logEl } from '@/ui/bubble'

/** In one step, so that no frame redraws the log in between. */
export function wipeAndReadLog(): string {
  resetLocalHistoryForIdentitySwitch()
  return logEl.textContent
}
