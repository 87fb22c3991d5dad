/** The text field of the composer: it grows with its text, sends on Enter, and never loses what was typed into it. */

import { onWipe } from '@/util/wipe'
import { bindField, setComposerText } from './composer/field'
import { forgetHeldWords, keepForNextPage, keepOnceRested } from './composer/held'
import { typeAnywhere } from './composer/type-anywhere'
import { closestTo, eraseField, isComposing, isSendKey } from './dom'

export { composerText, insertText, setComposerText, showHint } from './composer/field'
export {
  bringWords,
  cancelEditInComposer,
  composerFollowThread,
  editInComposer,
  endLateEdit,
  isEditing,
  isTyping,
  keepForNextPage,
  keepOnceRested,
  type LentWords,
  lendFromComposer,
  type QueuedLine,
  returnToComposer,
  showWords,
  takeFromComposer,
  takeFromLastPage,
  takeLateEdit,
} from './composer/held'

export interface ComposerDeps {
  ta: HTMLTextAreaElement
  sendBtn: HTMLElement
  onSend(): void
  onEscape?(): void
  /** While a menu above the field has a row to choose, Enter is the menu's. */
  enterIsTaken(): boolean
}

let field: HTMLTextAreaElement

export function initComposer({ ta, sendBtn, onSend, onEscape, enterIsTaken }: ComposerDeps): void {
  field = ta
  bindField(ta)
  sendBtn.addEventListener('click', onSend)
  // The focus stays in the field, and with it a phone's keyboard. Without it a low screen moves the key from under the tap.
  ta.parentElement?.addEventListener('mousedown', (press) => closestTo(press, '.iconbtn') && press.preventDefault())
  ta.addEventListener('keydown', (key) => {
    if (key.key === 'Escape' && !key.defaultPrevented && !isComposing(key) && !enterIsTaken()) onEscape?.()
    if (!isSendKey(key, ta) || enterIsTaken() || !isInSight(ta)) return
    key.preventDefault()
    if (!key.repeat) onSend()
  })
  typeAnywhere(ta)
  ta.addEventListener('input', keepOnceRested)
  addEventListener('pagehide', keepForNextPage)
  document.addEventListener('visibilitychange', () => document.hidden && keepForNextPage())
}

/** Safari kept the focus in a field that had gone, or that a dialog covered (WebKit bug 237273, mended in 2023). */
export function isInSight(el: HTMLElement): boolean {
  return el.offsetHeight > 0 && !el.closest('[inert]')
}

/** What is pasted or dropped, without folders: they come as files that cannot be read. */
export function filesIn({ items }: DataTransfer): File[] {
  return [...items].flatMap((item) => (isFolder(item) ? [] : (item.getAsFile() ?? [])))
}

export function hasFolder({ items }: DataTransfer): boolean {
  return [...items].some(isFolder)
}

function isFolder(item: DataTransferItem): boolean {
  return item.webkitGetAsEntry()?.isDirectory === true
}

export function resetComposer(): void {
  forgetHeldWords()
  eraseField(field)
  setComposerText('')
}
onWipe('unsent text', resetComposer)
