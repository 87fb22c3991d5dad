/**
 * One tap is one tap. The second half of a double tap does nothing, be it on the same key or on what the first half has
 * brought under the finger; nor does a key that is held down. Nothing has to join in. Two different keys that were there
 * all along hear one tap each, however quick.
 */

import { closestTo } from './dom'
import { PRESSABLE } from './press'

/** From the end of one tap to the beginning of the next. */
const DOUBLE_TAP_MS = 350
const DOUBLE_TAP_PX = 30
/** Whoever goes on tapping "Stop" for longer wants to be heard. On any other key all quick taps count once. */
const UNHEARD_MAX_MS = 700

/** These tell quick taps apart by themselves: a word is selected, a film jumps on. */
const FIELD = 'textarea, select, input:not([type="checkbox"], [type="radio"], [type="file"])'
const OWN_TAPS = `${FIELD}, video, audio`

interface Press {
  began: PointerEvent
  endedAt: number
  /** What it was on, once it has become a click. */
  key?: Element | null
}

/** The latest press, and the latest one before it that became a click. */
let press: Press | undefined
let clicked: Press | undefined
/** The second half has met something else than the first. */
let strayed = false
let heardAt = 0

export function endDoubleTaps(doc: Document = document): void {
  const first = { capture: true }
  doc.addEventListener('pointerdown', begin, first)
  doc.addEventListener('pointerup', end, first)
  doc.addEventListener('mousedown', keepKeyboardDown, first)
  doc.addEventListener('click', judge, first)
  doc.addEventListener('dblclick', judgeDoubleClick, first)
  doc.addEventListener('keydown', endHeldEnter, first)
}

function begin(event: PointerEvent): void {
  if (event.isPrimary) press = { began: event, endedAt: event.timeStamp }
}

function end(event: PointerEvent): void {
  if (press && event.isPrimary) press.endedAt = event.timeStamp
}

function judge(click: MouseEvent): void {
  // A keyboard, a screen reader, a label and the app itself click without a press of their own.
  if (!press || press.key !== undefined || click.detail === 0) return
  const isSecond = isSecondHalf(click)
  press.key = keyOf(click.target)
  strayed = isSecond && press.key !== clicked?.key
  // What has come under the finger hears nothing until that rests.
  if (strayed) press.key = clicked?.key
  const isLate = press.began.timeStamp - heardAt > UNHEARD_MAX_MS
  if (isSecond && (strayed || !isLate || !press.key?.matches('[data-mode="stop"]'))) swallow(click)
  else heardAt = press.endedAt
  clicked = press
}

/**
 * Phones never count a click's `detail` up, and a click from a finger called itself a mouse's until WebKit's pull request
 * 38976 of January 2025. So the press is asked.
 */
function isSecondHalf({ detail, target }: MouseEvent): boolean {
  if (!press || !clicked?.key) return false
  const [now, before] = [press.began, clicked.began]
  const isNear = Math.hypot(now.clientX - before.clientX, now.clientY - before.clientY) < DOUBLE_TAP_PX
  const isQuick = now.timeStamp - clicked.endedAt < DOUBLE_TAP_MS
  if (now.pointerType === 'mouse' ? detail < 2 : !(isNear && isQuick)) return false
  // Of a mouse's clicks many systems count up to half a second: somebody may open a fold and close it again.
  if (keyOf(target) === clicked.key) return isQuick && !clicked.key.matches(OWN_TAPS)
  return keyOf(document.elementFromPoint(before.clientX, before.clientY)) !== clicked.key
}

/** A field that the first half uncovered would take the focus, and a phone raise its keyboard. */
function keepKeyboardDown(event: MouseEvent): void {
  if (closestTo(event, FIELD) && isSecondHalf(event)) event.preventDefault()
}

/** A double click is for what it began on. */
function judgeDoubleClick(event: MouseEvent): void {
  if (strayed) swallow(event)
}

function endHeldEnter(event: KeyboardEvent): void {
  if (event.repeat && event.key === 'Enter' && !closestTo(event, 'textarea')) swallow(event)
}

function keyOf(target: EventTarget | null): Element | null {
  return target instanceof Element ? (target.closest(PRESSABLE) ?? target) : null
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
