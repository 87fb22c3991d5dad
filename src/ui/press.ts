/**
 * Dims whatever is pressed, the instant a finger lands. The iPhone's own `:active` cannot be relied on.
 * And it tells a double tap from two.
 */

import { closestTo } from './dom'

const PRESSED_CLASS = 'ew-pressed'
const PRESSABLE = `button, [role="button"], a[href], summary, label[for], [data-press],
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

/** On a touch screen a tap does not say that it is the second of two. */
const DOUBLE_TAP_MS = 300
const DOUBLE_TAP_PX = 20

let pressed: Element | null = null
/** What a tap can take away: a sheet, a view of the sign-in gate, a remembered account, a file on its way. */
const PASSING = '.cdpick, .authview, .acct-row, .upbar'

/** The latest tap that counted, and what it was in. */
let tapped: { tap: MouseEvent; within: HTMLElement | null } | undefined

export function initPressFeedback(doc: Document = document): void {
  doc.addEventListener('pointerdown', press, ALWAYS)
  doc.addEventListener('pointermove', releaseWhenOff, ALWAYS)
  for (const type of PRESS_ENDS) doc.addEventListener(type, release, ALWAYS)
  doc.defaultView?.addEventListener('blur', release)
  doc.addEventListener('click', endDoubleTap, { capture: true })
}

/** Whether `tap` is the second half of a double tap that began with `first`. */
export function isSecondTap(first: MouseEvent, tap: MouseEvent): boolean {
  if (!(tap instanceof PointerEvent) || tap.pointerType !== 'touch') return tap.detail > 1
  const isNear = Math.hypot(tap.clientX - first.clientX, tap.clientY - first.clientY) < DOUBLE_TAP_PX
  return isNear && tap.timeStamp - first.timeStamp < DOUBLE_TAP_MS
}

/** The second half of a double tap that opened or closed something lands elsewhere, and was not meant for that. */
function endDoubleTap(tap: MouseEvent): void {
  const hasChangedScreen = tapped && (closestTo(tapped.tap, '[inert]') || tapped.within?.getClientRects().length === 0)
  if (!tapped || !hasChangedScreen || !isSecondTap(tapped.tap, tap)) {
    tapped = { tap, within: closestTo(tap, PASSING) }
    return
  }
  tap.preventDefault()
  tap.stopImmediatePropagation()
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
