/** Handles for inspecting the page and driving it from the console. All but one need `ew_debug` set to "1". */

import { activeBrain, setActiveBrain, switchToBrain } from '@/app/thread'
import { local } from '@/net/storage'
import { getTransportOwner } from '@/net/ws'
import { urlTail } from '@/util/hist-entry'
import type { ThreadId } from '@/wire/types'

export function wireDebugHooks(): void {
  Object.assign(window, { __urlTail: urlTail })
  if (local.get('ew_debug') !== '1') return
  const __ewChain = {
    switchBrain: (thread: ThreadId) => switchToBrain(thread),
    switchLocal: (thread: ThreadId) => switchToBrain(thread, false, 'local'),
    curBrain: () => activeBrain,
    forceBrain: setActiveBrain,
    transportOwner: getTransportOwner,
  }
  Object.assign(window, { __ewChain })
}
