/**
 * Behind the chat list the last thread stays current and its frames keep coming. This says when nobody sees them,
 * so that nothing is drawn, fetched or played for an empty room, and when somebody looks again.
 */

import { userSpokeAt } from '@/net/resume'
import { chatHidden } from '@/ui/tabnav'
import { attempt } from '@/util/attempt'
import { callUnderWay } from './call-state'

const shownHooks: (() => void)[] = []
const leftHooks: (() => void)[] = []
let wasHidden = false
let leftAt = 0

/** Whether a spoken reply is only booked, not played. Whoever talks to the thread from the list still hears it. */
export function voiceQuiet(): boolean {
  return chatHidden() && !callUnderWay() && userSpokeAt() <= leftAt
}

/** `hook` runs each time the chat comes back. The first one starts the watch. */
export function onChatShown(hook: () => void): void {
  if (shownHooks.length === 0) {
    onScreenChange()
    new MutationObserver(onScreenChange).observe(document.body, { attributeFilter: ['data-screen'] })
  }
  shownHooks.push(hook)
}

export function onChatLeft(hook: () => void): void {
  leftHooks.push(hook)
}

function onScreenChange(): void {
  if (chatHidden() === wasHidden) return
  wasHidden = !wasHidden
  if (wasHidden) leftAt = Date.now()
  for (const hook of wasHidden ? leftHooks : shownHooks) attempt('chat-shown', hook)
}
