/**
 * When the log follows the newest content and when it leaves the reader alone. A reader at the bottom follows, one
 * who scrolled away is not pulled down from the background, and the user's own actions go to the bottom.
 */

import { attempt } from '@/util/attempt'
import { inNextFrame } from '../frame'
import { driftOfLines, initReading, noteLines, watchLines } from './reading'

export interface ScrollState {
  /** The reader has left the bottom. */
  up: boolean
  /** Messages that have landed since. */
  fresh: number
}

/** Room for touch momentum and rounding. */
const NEAR_BOTTOM_PX = 48
/** How long after a turn of the wheel or a move of the finger a scroll may still come from it. */
const HAND_MS = 300
/** How long the glide of the back-to-bottom key may take. */
const JUMP_MS = 900
const PIN_DELAYS_MS = [50, 150, 350, 700, 1200]

let log: HTMLElement
let up = false
let fresh = 0
let subscriber: ((state: ScrollState) => void) | undefined

/** Messages about to land whose words the reader has had before them. */
let seenAhead = 0
/** How far down the log has been in sight. */
let seenTo = 0

/** Where the log stood when we last looked or moved it. */
let knownTop = 0
let glidingUntil = 0
/**
 * How far the reader has scrolled up in one movement, however often a reply in the making pulled them down again. What
 * the hand takes back is taken off, also where nothing scrolls by it: at the end, a finger trembles.
 */
let climbed = 0
/** What shrinks and grows at the end moves the log, too, without any hand. */
let handAt = 0
/** Inside `holdScroll` or `placeScroll`: records land without moving, counting or trimming anything. */
let stillRedraws = 0
let pinWanted = false
let delayedPins: number[] = []

export function initScroll(logEl: HTMLElement): void {
  log = logEl
  log.addEventListener('scroll', onScroll, { passive: true })
  watchHand()
  // The keyboard or a growing composer changes the box without any scroll event.
  new ResizeObserver(onResize).observe(log)
  initReading(log, () => keepLine())
}

function watchHand(): void {
  let finger = 0
  const onMove = (down: number) => {
    handAt = Date.now()
    climbed -= Math.min(climbed, Math.max(0, down))
  }
  const onTouch = ({ type, touches: [touch] }: TouchEvent) => {
    if (!touch) return
    if (type === 'touchmove') onMove(finger - touch.clientY)
    finger = touch.clientY
  }
  log.addEventListener('touchstart', onTouch, { passive: true })
  log.addEventListener('touchmove', onTouch, { passive: true })
  log.addEventListener('wheel', ({ deltaY }) => onMove(deltaY), { passive: true })
  // Whoever drags the scroll bar is heard only as they take it and let it go.
  log.addEventListener('pointerdown', ({ target, pointerType, button }) => {
    if (target === log && pointerType === 'mouse' && button === 0) handAt = Infinity
  })
  addEventListener('pointerup', () => (handAt = Math.min(handAt, Date.now())))
}

export function scrollState(): ScrollState {
  return { up, fresh }
}

/** There is one subscriber; the next replaces it. */
export function onScrollState(callback?: (state: ScrollState) => void): void {
  subscriber = callback
}

/** Instant: a glide aims at an end that a redraw may move, and its scroll events would look like reading. */
export function scrollBottom(): void {
  moveTo(log.scrollHeight)
  arriveAtBottom()
}

export function scrollBottomIfPinned(): void {
  if (!up) scrollBottom()
}

/** For the user's own actions: goes to the bottom and stays there while late heights settle, or until they scroll. */
export function pinBottomSoon(): void {
  if (stillRedraws > 0) return
  cancelPins()
  scrollBottom()
  pinInNextFrame(true)
  delayedPins = PIN_DELAYS_MS.map((ms) => window.setTimeout(pinUnlessLeft, ms))
}

/** The tap on the back-to-bottom key, the only movement that glides. */
export function backToBottom(): void {
  const calm = matchMedia('(prefers-reduced-motion: reduce)').matches || log.closest('.reduce-motion')
  glidingUntil = Date.now() + JUMP_MS
  log.scrollTo({ top: log.scrollHeight, behavior: calm ? 'instant' : 'smooth' })
  arriveAtBottom()
}

/** Runs a background redraw without moving a reader who is up. */
export function holdScroll(redraw: () => void): void {
  if (!up) {
    redraw()
    return
  }
  const before = bubbleCount()
  try {
    redrawInPlace(redraw)
  } finally {
    countFresh(Math.max(0, bubbleCount() - before))
  }
}

/** Whether the reader has had all of `el` before them. */
export function hasSeen(el: Element): boolean {
  return el.getBoundingClientRect().bottom + log.scrollTop <= seenTo + 1
}

/** The next message says what the reader has seen already. */
export function expectSeen(): void {
  seenAhead++
}

/** Runs a redraw that moves nothing by itself; `place` may then set the position. A `jump` voids the waiting pins. */
export function placeScroll(redraw: () => void, place?: () => void, jump = false): void {
  const isNewPlace = !up || place
  redrawInPlace(redraw)
  if (jump) cancelPins()
  if (place) attempt('place', place)
  knownTop = log.scrollTop
  up = isAway()
  notePosition()
  if (isNewPlace) noteLines()
}

/** Taking rows away above someone who reads would make everything in view jump. */
export function mayTrim(): boolean {
  return stillRedraws === 0 && !up
}

export function countArrival(): void {
  if (stillRedraws === 0 && up) countFresh(1)
}

/** However many records land in one frame, the log is measured once. */
export function pinInNextFrame(own: boolean): void {
  if (stillRedraws > 0 || (up && !own)) return
  pinWanted = true
  inNextFrame(framePin)
}

function onResize(): void {
  if (up) notePosition()
  else scrollBottom()
}

function framePin(): (() => void) | undefined {
  if (!pinWanted) return undefined
  pinWanted = false
  return scrollBottom
}

/** A timer can come between a scroll and its event. */
function pinUnlessLeft(): void {
  onScroll()
  scrollBottomIfPinned()
}

function cancelPins(): void {
  pinWanted = false
  for (const timer of delayedPins) clearTimeout(timer)
  delayedPins = []
}

function onScroll(): void {
  const from = knownTop
  knownTop = log.scrollTop
  const climb = from - knownTop
  const movedUp = climb > 0
  // The echo of our own jump comes a frame late. Whatever landed since then has not made anyone a reader.
  if (!up && !movedUp) return
  const wasUp = up
  keepLine(from)
  up = isAway() || isClimbing(climb)
  if (up && movedUp) cancelPins()
  notePosition()
  if (up && !wasUp) noteLines()
}

/** Whatever came, grew or went: the line that is being read stays where it is on the screen. */
function keepLine(from = knownTop): void {
  if (!up || stillRedraws > 0 || log.clientHeight === 0) return
  const drift = driftOfLines()
  // What went above can have brought the end into view, and the engine has then moved the log by itself.
  const stood = pxBelowView() < 1 ? Math.max(from, log.scrollTop) : log.scrollTop
  if (Math.abs(drift) >= 1) moveTo(stood + drift)
  seenTo += drift
  const rest = drift - (log.scrollTop - stood)
  noteLines(Math.abs(rest) < 1 ? rest : 0)
}

function redrawInPlace(redraw: () => void): void {
  const top = log.scrollTop
  stillRedraws++
  try {
    redraw()
  } finally {
    stillRedraws--
    // Even writing the same position stops a finger's momentum on iPhones (WebKit bug 187449, mended in March 2026).
    if (log.scrollTop !== top) moveTo(top)
  }
}

function moveTo(top: number): void {
  log.scrollTop = top
  knownTop = log.scrollTop
}

function arriveAtBottom(): void {
  up = false
  notePosition()
}

function countFresh(landed: number): void {
  const known = Math.min(landed, seenAhead)
  seenAhead -= known
  fresh += landed - known
  tell()
}

function notePosition(): void {
  const seen = log.getBoundingClientRect().bottom + log.scrollTop
  seenTo = up ? Math.max(seenTo, seen) : seen
  if (!up) fresh = seenAhead = 0
  watchLines(up)
  tell()
}

function tell(): void {
  attempt('scroll', () => subscriber?.(scrollState()))
}

function isAway(): boolean {
  return Date.now() >= glidingUntil && pxBelowView() > NEAR_BOTTOM_PX
}

function isClimbing(px: number): boolean {
  const below = pxBelowView()
  const isBack = px < 0 && below < 1
  if (isBack || Date.now() - handAt > HAND_MS) climbed = 0
  else climbed += Math.max(0, Math.min(px, below))
  return Date.now() >= glidingUntil && climbed > NEAR_BOTTOM_PX
}

function pxBelowView(): number {
  return log.scrollHeight - log.scrollTop - log.clientHeight
}

function bubbleCount(): number {
  return log.querySelectorAll(':scope > .bubble').length
}
