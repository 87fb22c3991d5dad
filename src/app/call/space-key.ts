/** On the chat screen the space key is held to talk, wherever it has nothing to type or to press. */

import { overlayOpen } from '@/ui/dialog'
import { isComposing } from '@/ui/dom'
import { chatOpen, currentTab } from '@/ui/tabnav'
import { isTextEntry, spaceIntent } from '@/util/space-talk'
import { callUnderWay, pttRecording } from '../call-state'
import { deps } from './deps'
import { CALLPTT } from './pickup'
import { pttDown, pttUp } from './push-to-talk'

let talking = false
/** What the keyboard has reached keeps its space key. Whoever clicks it goes on talking. */
let reached: Element | undefined

export function listenToSpaceKey(): void {
  Object.assign(window, { __spaceTalk: { isTextEntry, spaceIntent } })
  document.addEventListener('focusin', noteReached)
  // Before whatever was clicked last takes it for its own, such as a voice message.
  document.addEventListener('keydown', onKeyDown, { capture: true })
  document.addEventListener('keyup', (key) => isTalkKey(key) && letGo())
  // The key's way up would go to another window.
  addEventListener('blur', letGo)
}

function onKeyDown(key: KeyboardEvent): void {
  if (!isTalkKey(key) || key.defaultPrevented || isComposing(key) || !spaceChatActive()) return
  const focused = document.activeElement
  // A film takes it to go on or to pause.
  const isTheirs = focused instanceof HTMLVideoElement || (focused && focused === reached)
  if (isTheirs || spaceIntent(focused, deps.ta) === 'type') return
  key.preventDefault()
  key.stopPropagation()
  if (key.repeat || talking || pttRecording) return
  if (CALLPTT.isPtt()) talking = CALLPTT.press()
  else if (!callUnderWay()) {
    talking = true
    void pttDown()
  }
}

function noteReached({ target }: FocusEvent): void {
  const stop = target instanceof HTMLElement && target.tabIndex >= 0 && !target.matches('#log, #ta, #pttbar')
  reached = stop && target.matches(':focus-visible') ? target : undefined
}

function letGo(): void {
  if (!talking) return
  talking = false
  void (CALLPTT.holding() ? CALLPTT.release() : pttUp())
}

/** On the bar that is held to talk, Enter does what it does on any key: it presses it. */
function isTalkKey({ key, code, target }: KeyboardEvent): boolean {
  const isOnBar = target instanceof Element && target.id === 'pttbar'
  return key === ' ' || code === 'Space' || (key === 'Enter' && isOnBar)
}

function spaceChatActive(): boolean {
  return chatOpen() && currentTab() === 'chat' && !overlayOpen()
}
