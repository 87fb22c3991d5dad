/** Handles for inspecting the page and driving it from the console. All but one need `ew_debug` set to "1". */

import { activeBrain, setActiveBrain, switchToBrain } from '@/app/thread'
import { local } from '@/net/storage'
import { getTransportOwner } from '@/net/ws'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { urlTail } from '@/util/hist-entry'
import type { ThreadId } from '@/wire/types'
import { playback } from './blocks'

export function wireDebugHooks(): void {
  Object.assign(window, { __urlTail: urlTail })
  if (local.get('ew_debug') !== '1') return
  const __ewChain = {
    switchBrain: (thread: ThreadId) => switchToBrain(thread),
    switchLocal: (thread: ThreadId) => switchToBrain(thread, false, 'local'),
    get ccBubbles() {
      return playback.now?.ccBubbles() ?? []
    },
    playUnreadChain: (from: VoiceBubble) => playback.now?.playUnreadChain(from),
    curBrain: () => activeBrain,
    forceBrain: setActiveBrain,
    transportOwner: getTransportOwner,
  }
  Object.assign(window, { __ewChain })
}
