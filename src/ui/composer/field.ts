/** The text area itself. */

import { setAttr } from '../dom'

let field: HTMLTextAreaElement

export function bindField(ta: HTMLTextAreaElement): void {
  field = ta
  // Where the style sheet can do it, no key press has to wait for a layout.
  if (!CSS.supports('field-sizing', 'content')) growByHand(ta)
  new ResizeObserver(showEnd).observe(ta)
  // A moment after a page has come back, WebKit resets its field: to what it held, or was given since.
  addEventListener('pagehide', () => (ta.defaultValue = ta.value))
}

export function composerText(): string {
  return field.value
}

/** Whoever listens to the field hears of it, as if it had been typed. */
export function setComposerText(text: string): void {
  field.value = field.defaultValue = text
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** At the cursor, as a paste would. */
export function insertText(text: string): void {
  field.setRangeText(text, field.selectionStart, field.selectionEnd, 'end')
  field.dispatchEvent(new Event('input', { bubbles: true }))
  field.focus()
}

/** `hint` says what the field is for. Where no header does, `name` stays beside what is written, and says for whom. */
export function showHint(hint: string, name = ''): void {
  setAttr(field, 'placeholder', hint)
  setAttr(field, 'aria-label', hint)
  setAttr(field.parentElement ?? field, 'data-to', name || null)
}

export function focusField(): void {
  field.focus()
}

/** A phone's keyboard leaves it less room, and would hide the line that is being written. */
function showEnd(): void {
  if (field.selectionEnd === field.value.length) field.scrollTop = field.scrollHeight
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
  if (field.value) field.style.height = `${field.scrollHeight}px`
  row.style.minHeight = ''
}
