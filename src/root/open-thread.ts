/** Threads that open without a tap on the list: a notification's, the last one at start, the cloud assistant's. */

import { loginStands } from '@/app/account'
import { _net, activeBrain, lastPickedThread, pickThreadLocal } from '@/app/thread'
import { wsSendConfirmed } from '@/net/ws'
import { isTyping } from '@/ui/composer'
import { taps } from '@/ui/lazy'
import { chatOpen, currentTab } from '@/ui/tabnav'
import { isMasterId, uKey } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { recordsIn } from '@/util/read'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { root } from './state'

const LINKABLE_AGENT = /^agent:[\w.:-]{1,80}$/

/** A notification's thread waits here until the history is restored, so that it is drawn only once. */
let deferred: string | null = ''
let reopenTried = false

/** `linked` comes from a link, which anyone can write. */
export function openNotifiedThread(linked: string): void {
  if (!isMasterId(linked) && !LINKABLE_AGENT.test(linked)) return
  const thread = uKey(linked)
  if (deferred !== null) {
    deferred = thread
    return
  }
  reopenTried = true
  pickThreadLocal(thread)
  _net.audit('deeplink:open')
}

onWipe('open thread', () => {
  deferred &&= ''
})

/** The history is restored: notifications open at once from now on. */
export function openDeferredThread(): void {
  const thread = deferred
  deferred = null
  if (thread) openNotifiedThread(thread)
}

/** Asks the cloud to make its own assistant the account's brain again. The screen follows the answer, not the wish. */
export function switchAgent(): void {
  switchBrain('assistant')
}

/** This device never makes anybody else the account's brain. */
export function switchBrain(brain: ThreadId): void {
  if (isMasterId(brain) && brain !== activeBrain) void wsSendConfirmed({ type: FRAME.SET_BRAIN, brain })
}

/** Once in a page's life, at the first roster after sign-in, and only when that roster still has the thread. */
export function reopenLastThread(): void {
  if (reopenTried || !loginStands()) return
  reopenTried = true
  const thread = lastPickedThread()
  if (thread === 'assistant' || userHasBegun()) return
  const isMember = recordsIn(root.dash.contacts).some(({ id }) => id === thread)
  if (isMember || agentRowOf(thread)) pickThreadLocal(thread)
}

/** On a slow line the roster comes late. What is being written to the cloud assistant must not end up with an agent. */
function userHasBegun(): boolean {
  return currentTab() !== 'chat' || chatOpen() || isTyping() || taps > 0
}
