/**
 * The back gesture: a drag from the start edge of the chat or the "Me" tab.
 * It only watches: nothing is prevented and no scroll is taken, except for the one click that follows a release.
 */

import { overlayOpen } from './dialog'
import { closestTo } from './dom'
import { beginDrag, type Drag } from './swipe-back/drag'
import { fromStartEdge, shouldCommit } from './swipe-back/rules'
import { chatOpen, currentTab } from './tabnav'
import './swipe-back.css'

/** One finger that went down in the edge band. */
interface Attempt {
  pointerId: number
  rtl: boolean
  startX: number
  startY: number
  /** Set once the direction is locked and the page follows. */
  track?: { drag: Drag; fwd: number; speed: number; at: number }
}

/** These have presses or sideways drags of their own. */
const BLOCKED = `.voice .sp, #pttbar, .md-code, .md-codewrap, .md-tablewrap, #viewer,
  input, textarea, select, button, [role="button"]`

/** Below this a touch may still be a tap. */
const SLOP_PX = 6
/** How much one axis must lead to decide the direction. */
const H_OVER_V = 1.5
/** A finger that rested this long before lifting did not fling. */
const REST_MS = 80
const EAT_CLICK_MS = 400
const WATCHING = { capture: true, passive: true }

const pointersDown = new Set<number>()
let onBack = () => {}
let attempt: Attempt | null = null
/** The last drag; it may still be sliding when its attempt is over. */
let lastDrag: Drag | null = null
let eatClicksUntil = 0

/** Calling it again only replaces the back action. */
export function initSwipeBack(deps: { onBack(): void }): void {
  onBack = deps.onBack
  document.addEventListener('pointerdown', onDown, WATCHING)
  document.addEventListener('pointermove', onMove, WATCHING)
  document.addEventListener('pointerup', onUp, WATCHING)
  document.addEventListener('pointercancel', onCancel, WATCHING)
  document.addEventListener('visibilitychange', reset, WATCHING)
  document.addEventListener('click', eatClick, true)
  addEventListener('blur', reset)
}

function onDown(event: PointerEvent): void {
  // A primary pointer is the first of its kind: a release that never reached us must not block the gesture for good.
  if (event.isPrimary) pointersDown.clear()
  pointersDown.add(event.pointerId)
  giveUp()
  const rtl = document.documentElement.dir === 'rtl'
  if (pointersDown.size > 1 || event.button !== 0 || !fromStartEdge(event.clientX, innerWidth, rtl)) return
  if (!canGoBackNow() || overlayOpen() || closestTo(event, BLOCKED)) return
  attempt = { pointerId: event.pointerId, rtl, startX: event.clientX, startY: event.clientY }
}

function onMove(event: PointerEvent): void {
  if (attempt?.pointerId !== event.pointerId) return
  const fwd = forward(attempt, event)
  const vertical = Math.abs(event.clientY - attempt.startY)

  if (!attempt.track) {
    if (Math.abs(fwd) < SLOP_PX && vertical < SLOP_PX) return
    if (fwd > H_OVER_V * vertical) {
      // A quick second swipe must not swallow the first one's outcome, which may have been the way home.
      lastDrag?.finish()
      lastDrag = canGoBackNow() ? beginDrag(attempt.rtl) : null
      if (lastDrag) attempt.track = { drag: lastDrag, fwd, speed: 0, at: event.timeStamp }
    }
  }
  const { track } = attempt
  if (!track || vertical > H_OVER_V * fwd) {
    giveUp()
    return
  }
  if (event.timeStamp > track.at) {
    track.speed = (fwd - track.fwd) / (event.timeStamp - track.at)
    track.fwd = fwd
    track.at = event.timeStamp
  }
  track.drag.follow(fwd)
}

function onUp(event: PointerEvent): void {
  if (attempt?.track && attempt.pointerId === event.pointerId) {
    const { drag, speed, at } = attempt.track
    const fwd = forward(attempt, event)
    const sideways = Math.abs(event.clientY - attempt.startY) <= Math.abs(fwd)
    const completes = sideways && shouldCommit(fwd, event.timeStamp - at > REST_MS ? 0 : speed, innerWidth)
    eatClicksUntil = Date.now() + EAT_CLICK_MS
    attempt = null
    drag.release(completes ? onBack : undefined)
  }
  onCancel(event)
}

function onCancel(event: PointerEvent): void {
  pointersDown.delete(event.pointerId)
  giveUp()
}

/** The click that ends a drag would land on the screen that was just revealed. */
function eatClick(event: MouseEvent): void {
  if (Date.now() >= eatClicksUntil) return
  eatClicksUntil = 0
  event.stopPropagation()
  event.preventDefault()
}

function giveUp(): void {
  attempt?.track?.drag.release()
  attempt = null
}

function reset(): void {
  pointersDown.clear()
  attempt = null
  lastDrag?.drop()
}

function canGoBackNow(): boolean {
  return currentTab() === 'me' || chatOpen()
}

function forward({ startX, rtl }: Attempt, { clientX }: PointerEvent): number {
  return rtl ? startX - clientX : clientX - startX
}
