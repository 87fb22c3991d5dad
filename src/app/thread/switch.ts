/** The only road by which another thread comes on screen. */

import { activeBrain, setActiveBrain } from '@/net/active-brain'
import { keepLastPick, lastPick } from '@/net/place'
import { goToChat } from '@/ui/tabnav'
import { clearUnseen } from '@/ui/unseen'
import { attempt } from '@/util/attempt'
import { uKey } from '@/util/brain-id'
import type { ThreadId } from '@/wire/types'
import { deps } from './deps'
import { openAtBottom, paintOwed, renderThread } from './draw'

/** The user's own pick. It sends nothing: the account and its other devices are not concerned. */
export function pickThreadLocal(thread: ThreadId): void {
  keepLastPick(thread)
  clearUnseen(thread)
  switchToBrain(thread)
  goToChat()
  paintOwed()
}

/** The thread last picked on this device. Its agent may be gone by now: ask the roster before reopening it. */
export function lastPickedThread(): ThreadId {
  return uKey(lastPick())
}

/** Only the user does this: whatever the account's other devices show, the cloud moves nobody. */
export function switchToBrain(thread: ThreadId): void {
  openAtBottom()
  if (thread !== activeBrain) {
    setActiveBrain(thread)
    runSteps(deps.onThreadChange, thread)
  }
  renderThread()
  runSteps(deps.onThreadAsked, thread)
}

function runSteps(steps: ((thread: ThreadId) => void)[], thread: ThreadId): void {
  for (const step of steps) attempt('thread-switch', () => step(thread))
}
