/** The text field of the composer: it grows with its text, sends on Enter, and never loses what was typed into it. */

import { onWipe } from '@/util/wipe'
import { showTextField } from './compose-mode'
import { eraseField, isComposing, isEnter } from './dom'

export interface ComposerDeps {
  ta: HTMLTextAreaElement
  sendBtn: HTMLElement
  onSend(): void
  onEscape?(): void
  /** While a menu above the field has a row to choose, Enter is the menu's. */
  enterIsTaken(): boolean
}

const HEIGHT_MAX_PX = 120

let field: HTMLTextAreaElement
/** The text of the queued line that is in the field to be edited, and the draft that made room for it. */
let borrowed = ''
let draftAside = ''

export function initComposer({ ta, sendBtn, onSend, onEscape, enterIsTaken }: ComposerDeps): void {
  field = ta
  sendBtn.addEventListener('click', onSend)
  // The focus stays in the field, and with it a phone's keyboard.
  sendBtn.addEventListener('mousedown', (press) => press.preventDefault())
  ta.addEventListener('keydown', (key) => {
    if (key.key === 'Escape' && !key.defaultPrevented && !isComposing(key) && !enterIsTaken()) onEscape?.()
    if (!isEnter(key) || key.shiftKey || enterIsTaken()) return
    key.preventDefault()
    if (!key.repeat) onSend()
  })
  // Where the style sheet can do it, no key press has to wait for a layout.
  if (!CSS.supports('field-sizing', 'content')) growByHand(ta)
}

export function composerText(): string {
  return field.value
}

/** Whoever listens to the field hears of it, as if it had been typed. */
export function setComposerText(text: string): void {
  field.value = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** Takes `text` out of the field, unless the user has changed it meanwhile. A draft that was set aside returns. */
export function takeFromComposer(text: string): void {
  if (field.value.trim() !== text.trim()) return
  const draft = draftAside
  borrowed = draftAside = ''
  setComposerText(draft)
}

/** Gives back words that could not be sent, in front of whatever has been typed since. */
export function returnToComposer(text: string): void {
  setComposerText(onOwnLines(text, field.value))
  showTextField()
}

/** Puts a queued line into the field to be edited. What was being typed waits until the field is free again. */
export function editInComposer(text: string): void {
  if (field.value.trim() !== borrowed) draftAside = onOwnLines(draftAside, field.value)
  borrowed = text.trim()
  setComposerText(text)
  showTextField()
  field.focus()
}

/** The edit is given up. The draft returns, and what the user has changed stays below it. */
export function cancelEditInComposer(): void {
  const text = onOwnLines(draftAside, field.value.trim() === borrowed ? '' : field.value)
  borrowed = draftAside = ''
  setComposerText(text)
}

/** The edit came too late. Its words stay, unless they would hide a draft. */
export function returnDraftToComposer(): void {
  if (draftAside) cancelEditInComposer()
  borrowed = ''
}

export function resetComposer(): void {
  borrowed = draftAside = ''
  eraseField(field)
  setComposerText('')
}
onWipe('unsent text', resetComposer)

function onOwnLines(...texts: string[]): string {
  return texts.filter((text) => text.trim()).join('\n')
}

function growByHand(ta: HTMLTextAreaElement): void {
  ta.addEventListener('input', grow)
  // Another width wraps the text anew. A frame later, because an observer must not resize what it observes.
  new ResizeObserver(() => requestAnimationFrame(grow)).observe(ta)
}

/** The row keeps its height while the field is measured, or the log would grow for that moment and lose its end. */
function grow(): void {
  const row = field.parentElement ?? field
  row.style.minHeight = `${row.offsetHeight}px`
  field.style.height = ''
  if (field.value) field.style.height = `${Math.min(field.scrollHeight, HEIGHT_MAX_PX)}px`
  row.style.minHeight = ''
}
