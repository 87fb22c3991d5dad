/** Dims whatever is pressed, the instant a finger lands. The iPhone's own `:active` cannot be relied on. */

import { closestTo } from './dom'

const PRESSED_CLASS = 'ew-pressed'
export const PRESSABLE = `button, [role="button"], a[href], summary, label[for], [data-press],
  .metab-row, .chip, .contactchip, .sw, #avatar`
const NOT_NOW = '[data-nopress], [disabled], [aria-disabled="true"]'

/** Scrolling is among them because the iPhone does not always cancel a touch that turns into one. */
const PRESS_ENDS = [
  'pointerup',
  'pointercancel',
  'pointerleave',
  'dragstart',
  'contextmenu',
  'visibilitychange',
  'scroll',
]

/** Nothing can stop these listeners, and they never delay scrolling. */
const ALWAYS = { capture: true, passive: true }

let pressed: Element | null = null

export function initPressFeedback(doc: Document = document): void {
  doc.addEventListener('pointerdown', press, ALWAYS)
  doc.addEventListener('pointermove', releaseWhenOff, ALWAYS)
  for (const type of PRESS_ENDS) doc.addEventListener(type, release, ALWAYS)
  doc.defaultView?.addEventListener('blur', release)
}

function press(event: PointerEvent): void {
  if (event.pointerType === 'mouse' && event.button !== 0) return
  const el = closestTo(event, PRESSABLE)
  if (!el || el.matches(NOT_NOW)) return
  release()
  pressed = el
  el.classList.add(PRESSED_CLASS)
}

function releaseWhenOff(event: PointerEvent): void {
  if (pressed && closestTo(event, PRESSABLE) !== pressed) release()
}

function release(): void {
  pressed?.classList.remove(PRESSED_CLASS)
  pressed = null
}
