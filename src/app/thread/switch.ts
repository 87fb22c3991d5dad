/** The only road by which another thread comes on screen. */

import { activeBrain, setActiveBrain } from '@/net/active-brain'
import { local } from '@/net/storage'
import { goToChat } from '@/ui/tabnav'
import { clearUnseen } from '@/ui/unseen'
import { attempt } from '@/util/attempt'
import { isMasterId } from '@/util/brain-id'
import type { ThreadId } from '@/wire/types'
import { deps } from './deps'
import { openAtBottom, paintOwed, renderThread } from './draw'

const LAST_PICK_KEY = 'ew_thread'

/** The user's own pick. It sends nothing: the account and its other devices are not concerned. */
export function pickThreadLocal(picked: ThreadId): void {
  const thread = picked || 'assistant'
  local.set(LAST_PICK_KEY, thread)
  clearUnseen(thread)
  switchToBrain(thread, false, 'local')
  goToChat()
  paintOwed()
}

/** The thread last picked on this device. Its agent may be gone by now: ask the roster before reopening it. */
export function lastPickedThread(): ThreadId {
  return local.get(LAST_PICK_KEY) || 'assistant'
}

/** Only the user (`src` "local") opens or leaves an agent's thread; the cloud can merely align the assistant's. */
export function switchToBrain(id: ThreadId, _optimistic = false, src?: 'local'): void {
  if (!id || (!src && !isMasterId(activeBrain))) return
  const thread = src || isMasterId(id) ? id : 'assistant'
  const changes = thread !== activeBrain
  if (changes || src) openAtBottom()
  if (changes) {
    setActiveBrain(thread)
    runSteps(deps.onThreadChange, thread)
  }
  renderThread()
  runSteps(deps.onThreadAsked, thread)
}

function runSteps(steps: ((thread: ThreadId) => void)[], thread: ThreadId): void {
  for (const step of steps) attempt('thread-switch', () => step(thread))
}
