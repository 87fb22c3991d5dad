/** Whoever begins to type or pastes in an open chat means its message, also while the call button hides the field. */

import { isTextEntry } from '@/util/space-talk'
import { showTextField } from '../compose-mode'
import { overlayOpen } from '../dialog'
import { isComposing, isShortcut } from '../dom'
import { chatOpen, currentTab } from '../tabnav'
import { composerText, focusField } from './field'

/** These choose by letters themselves. */
const READS_LETTERS = 'select, [role="menu"] *, [role="listbox"] *'
const COMPUTER = '(hover: hover) and (pointer: fine)'

export function typeAnywhere(ta: HTMLElement): void {
  // An accent or an input method takes no key before a field has the focus: "ê" would be a plain "e".
  if (matchMedia(COMPUTER).matches) holdReady(ta)
  // The letter itself, or what is pasted, follows the focus into the field.
  document.addEventListener('keydown', (key) => {
    const focused = document.activeElement
    if (key.defaultPrevented || !(writes(key) || pastes(key))) return
    if (isTextEntry(focused) || focused?.matches(READS_LETTERS)) return
    if (!chatInFront()) return
    showTextField()
    focusField()
  })
}

/** Gives the empty field the focus as a chat comes up, also behind the call button, where it has no size. */
function holdReady(ta: HTMLElement): void {
  const takeFocus = () => {
    const focused = document.activeElement
    const isFree = focused === document.body || !focused?.getClientRects().length
    if (isFree && chatInFront() && !composerText()) focusField()
  }
  ta.classList.add('ready')
  const writesNothing = ({ inputType }: InputEvent) => /^delete|Break$/.test(inputType) && !ta.offsetHeight
  ta.addEventListener('beforeinput', (input) => (writesNothing(input) ? input.preventDefault() : showTextField()))
  const follow = () => requestAnimationFrame(takeFocus)
  new MutationObserver(follow).observe(document.body, { attributeFilter: ['data-screen', 'data-tab'] })
  follow()
}

function chatInFront(): boolean {
  return chatOpen() && currentTab() === 'chat' && !overlayOpen()
}

/** Not a space, which is held to talk, nor a shortcut. AltGr, which writes, can look like Ctrl and Alt, or like Alt. */
function writes(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, metaKey } = event
  // Some keys write two letters, as an Arabic keyboard's "لا". Only the names of keys are longer words, in English.
  const isLetter = /^(\S|Dead|Unidentified|.*[^ -~].*)$/u.test(key) || isComposing(event)
  const isCommand = metaKey || (altKey ? /^\w$/.test(key) : ctrlKey)
  return isLetter && (!isCommand || event.getModifierState('AltGraph'))
}

function pastes(event: KeyboardEvent): boolean {
  return isShortcut(event, 'V') || (event.key === 'Insert' && event.shiftKey)
}
