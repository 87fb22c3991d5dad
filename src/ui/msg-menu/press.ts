/** Tells a long press on a message from a tap, a scroll or a pinch, and keeps its lift from acting as a tap too. */

import { closestTo } from '../dom'
import type { OpenMenu } from '../msg-menu'

interface Menu {
  openMenu(): OpenMenu | undefined
  /** Its code has yet to come. */
  isLate(): boolean
  open(bubble: HTMLElement, pressed: Element, y: number): void
}

const HOLD_MS = 450
const SLOP_PX = 10
/** The click that a lift causes comes within this time. */
const EAT_MS = 350
/** These have a use of their own for a press. */
const NO_START = '.voice .sp, button:not(.qblk), input, textarea, select'
/** The card of a running dispatch is no message. */
export const MESSAGE = '.bubble:not(.dlive)'
const WATCHING = { capture: true, passive: true }

export function watchPresses(log: HTMLElement, { openMenu, isLate, open }: Menu): void {
  let press: { pointer: number; x: number; y: number; timer: number } | undefined
  /** The pointer whose lift must not click, because it opened the menu or closed it. */
  let spent: { pointer: number; closed: boolean } | undefined
  let eatUntil = 0
  let byFinger = false

  document.addEventListener('pointerdown', onDown, WATCHING)
  document.addEventListener('pointermove', onMove, WATCHING)
  document.addEventListener('pointerup', onLift, WATCHING)
  document.addEventListener('pointercancel', onLift, WATCHING)
  document.addEventListener('click', eatClick, true)
  document.addEventListener('keydown', onKey, WATCHING)
  document.addEventListener('visibilitychange', dismiss)
  window.addEventListener('resize', dismiss)
  log.addEventListener('scroll', onScroll, { passive: true })
  log.addEventListener('contextmenu', onContextMenu)

  function onDown(event: PointerEvent): void {
    const { pointerId: pointer, clientX: x, clientY: y, target } = event
    byFinger = event.pointerType !== 'mouse'
    const secondFinger = press !== undefined || !event.isPrimary
    cancelPress()
    if (openMenu() && !closestTo(event, '.msgmenu')) {
      dismiss()
      spent = { pointer, closed: true }
      return
    }

    const bubble = closestTo(event, MESSAGE)
    if (secondFinger || event.button !== 0 || !bubble || !(target instanceof Element)) return
    if (!log.contains(bubble) || target.closest(NO_START)) return
    const timer = window.setTimeout(() => {
      press = undefined
      spent = { pointer, closed: false }
      open(bubble, target, y)
    }, HOLD_MS)
    press = { pointer, x, y, timer }
  }

  function onMove({ pointerId, clientX, clientY }: PointerEvent): void {
    if (press?.pointer === pointerId && Math.hypot(clientX - press.x, clientY - press.y) > SLOP_PX) cancelPress()
    // The finger that opened the menu has gone on to pull the page away.
    if (spent && document.body.dataset.swipe) dismiss()
  }

  function onLift({ type, pointerId, timeStamp }: PointerEvent): void {
    if (press?.pointer === pointerId) cancelPress()
    if (spent?.pointer !== pointerId) return
    // A press that found nothing to offer is an ordinary tap.
    if (type === 'pointerup' && (spent.closed || openMenu() || isLate())) eatUntil = timeStamp + EAT_MS
    spent = undefined
  }

  function eatClick(click: MouseEvent): void {
    if (click.timeStamp > eatUntil) return
    eatUntil = 0
    if (closestTo(click, '.msgmenu')) return
    click.stopPropagation()
    click.preventDefault()
  }

  function onContextMenu(event: MouseEvent): void {
    const bubble = closestTo(event, MESSAGE)
    if (!bubble || !(event.target instanceof Element)) return
    // Whoever selected words with the mouse wants the platform's own menu for them.
    if (!byFinger && getSelection()?.isCollapsed === false && getSelection()?.containsNode(bubble, true)) return
    event.preventDefault()
    // Under a finger it is the long press that opens the menu.
    if (!byFinger && !press && !openMenu()) open(bubble, event.target, event.clientY)
  }

  function onKey({ key }: KeyboardEvent): void {
    byFinger = false
    if (key === 'Escape') dismiss()
  }

  /** The log also scrolls to keep the reader's place when older messages land above. That closes nothing. */
  function onScroll(): void {
    cancelPress()
    if (openMenu()?.adrift()) dismiss()
  }

  function dismiss(): void {
    cancelPress()
    openMenu()?.close()
  }

  function cancelPress(): void {
    clearTimeout(press?.timer)
    press = undefined
  }
}
