/** A new account's first step: once per device, it lands in the assistant's chat instead of on the list. */

import { hist } from '@/app/thread'
import { local } from '@/net/storage'
import { focusScreen } from '@/ui/screen-focus'
import { goToChat } from '@/ui/tabnav'
import { switchAgent } from './open-thread'

const FIRST_DAY_KEY = 'ew_firstday_done'

export function firstDayAutoOpen(): void {
  if (local.get(FIRST_DAY_KEY) !== null) return
  local.set(FIRST_DAY_KEY, '1')
  if (hist.length > 0) return
  switchAgent()
  goToChat()
  focusScreen()
}
