/** Threads that open without a tap on the list: a notification's, the last one at start, the cloud assistant's. */

import { loginStands } from '@/app/account'
import { _net, activeBrain, currentThreadEntries, lastPickedThread, pickThreadLocal, switchToBrain } from '@/app/thread'
import { backendToken } from '@/net/backend'
import { forgetPlace, keepPlace, type Place, placeOf } from '@/net/place'
import { wsSend, wsSendConfirmed } from '@/net/ws'
import { bringWords, isTyping } from '@/ui/composer'
import { pullDashOnShow } from '@/ui/dash-pull'
import { taps } from '@/ui/lazy'
import { chatOpen, currentTab, forgetLinkedThread, goToList } from '@/ui/tabnav'
import { isMasterId, uKey } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { recordsIn } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { root } from './state'

const LINKABLE_AGENT = /^agent:[\w.:-]{1,80}$/

/** A notification's thread waits here until the history is restored, so that it is drawn only once. */
let deferred: string | null = ''
/** A link's agent that is in no roster yet: it may be new. */
let unknown: ThreadId | undefined
/** Where this tab was. */
let wanted: Place | undefined
/** The tab is back there, or its person has gone elsewhere. */
let settled = false

/** `linked` comes from a link, which anyone can write. */
export function openNotifiedThread(linked: string): void {
  if (!isMasterId(linked) && !LINKABLE_AGENT.test(linked)) return
  const thread = uKey(linked)
  if (deferred !== null) {
    deferred = thread
    return
  }
  settled = true
  pickThreadLocal(thread)
  _net.audit('deeplink:open')
  unknown = isThere(thread) ? undefined : thread
  if (unknown) pullDashOnShow(wsSend)
}

/** At every roster. One that does not have a link's agent either ends the way at the list. */
export function leaveUnknownThread(): void {
  const thread = unknown
  unknown = undefined
  if (!thread || thread !== activeBrain || isThere(thread) || currentThreadEntries().length > 0) return
  switchToBrain('assistant')
  bringWords(thread)
  if (currentTab() === 'chat') goToList()
}

onWipe('open thread', () => {
  deferred &&= ''
  unknown = undefined
  wanted = undefined
  forgetPlace()
})

/** The history is restored: notifications open at once from now on, and so does the chat in which the tab was. */
export function openDeferredThread(): void {
  const thread = deferred
  deferred = null
  wanted = placeOf(person())
  if (!wanted) forgetPlace()
  if (thread) openNotifiedThread(thread)
  else if (wanted && loginStands() && isThere(wanted.thread)) returnTo(wanted)
}

/** Told whenever the thread, its name or the screen may have changed. `hint` says whom the text field writes to. */
export function notePlace(hint: string): void {
  if (deferred !== null || !loginStands() || !(settled || chatOpen())) return
  if (keepPlace(person(), { thread: activeBrain, open: chatOpen(), hint })) forgetLinkedThread()
}

/** Asks the cloud to make its own assistant the account's brain again. The screen follows the answer, not the wish. */
export function switchAgent(): void {
  switchBrain('assistant')
}

/** This device never makes anybody else the account's brain. */
export function switchBrain(brain: ThreadId): void {
  if (isMasterId(brain) && brain !== activeBrain) void wsSendConfirmed({ type: FRAME.SET_BRAIN, brain })
}

/** At the first roster after sign-in, for a tab that is not back yet, and only when that roster still has the thread. */
export function reopenLastThread(): void {
  if (settled || !loginStands()) return
  const thread = lastPickedThread()
  const place = wanted ?? { thread, open: thread !== 'assistant' }
  if (!isThere(place.thread)) bringWords(place.thread)
  else if (!userHasBegun()) returnTo(place)
  settled = true
}

function returnTo({ thread, open }: Pick<Place, 'thread' | 'open'>): void {
  settled = true
  if (open) pickThreadLocal(thread)
  else switchToBrain(thread)
}

function isThere(thread: ThreadId): boolean {
  if (thread === 'assistant' || agentRowOf(thread)) return true
  return recordsIn(root.dash.contacts).some(({ id }) => id === thread)
}

function person(): string {
  return tokenIdentity(backendToken())
}

/** On a slow line the roster comes late. What is being written to the cloud assistant must not end up with an agent. */
function userHasBegun(): boolean {
  return currentTab() !== 'chat' || chatOpen() || isTyping() || taps > 0
}
