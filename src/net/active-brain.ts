/** Which thread is open. Only `switchToBrain` and the identity wipe change it. */

import type { ThreadId } from '@/wire/types'
import { setPresenceThread } from './ws'

export let activeBrain: ThreadId = 'assistant'

export function setActiveBrain(thread: ThreadId): void {
  activeBrain = thread
  setPresenceThread(thread)
}

/** The thread that the user's own frames name. */
export function uplinkBrain(): ThreadId {
  return activeBrain || 'assistant'
}

export function isOpenThread(thread: ThreadId): boolean {
  return thread === activeBrain
}
