/** What every dialog owes the keyboard: focus goes in, stays in and comes back, and Escape closes the topmost. */

import { isComposing } from './dom'

interface Held {
  el: HTMLElement
  onEscape?: () => void
  covers: boolean
}

const FOCUSABLE = 'a[href], button, input, select, textarea, iframe, summary, [tabindex]'

const held: Held[] = []
const above: HTMLElement[] = []

/**
 * Makes `el`, which is on screen, the dialog in front; focus goes to its `data-autofocus` element or to itself.
 * Without `onEscape` the dialog must be answered. Returns the operation that lets go again.
 * A menu that stands beside something, and leaves the page as it is, says that it `covers` nothing.
 */
export function holdDialog(el: HTMLElement, onEscape?: () => void, covers = true): () => void {
  const opener = document.activeElement
  const dialog = { el, onEscape, covers }
  held.push(dialog)
  markPage()
  document.addEventListener('keydown', onKey)
  document.addEventListener('keyup', bringBackFromFrame)
  el.tabIndex = -1
  const first = el.querySelector<HTMLElement>('[data-autofocus]') ?? el
  first.focus({ preventScroll: true })

  return () => {
    const at = held.indexOf(dialog)
    if (at < 0) return
    held.splice(at, 1)
    markPage()
    const wasInFront = at === held.length
    if (wasInFront && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  }
}

/** What `el` asks can be answered from any dialog below it: the Tab key goes there too. */
export function standAboveDialogs(el: HTMLElement): void {
  above.push(el)
}

/** Leaves every dialog that Escape leaves, the front one first, and stops at one in which somebody is writing. */
export function leaveDialogs(): void {
  for (const { el, onEscape } of [...held].reverse()) {
    if (Array.from(el.querySelectorAll('textarea'), ({ value }) => value.trim()).some(Boolean)) return
    onEscape?.()
  }
}

/** Whether something lies over the page. Styles and observers learn the same from the body's `data-overlay`. */
export function overlayOpen(): boolean {
  return held.some(({ covers }) => covers)
}

/**
 * What lies below the front dialog is out of reach, for a screen reader too. `aria-modal` would also hide what stands
 * above it, so only the gates have that, which cover everything.
 */
function markPage(): void {
  document.body.toggleAttribute('data-overlay', overlayOpen())
  const front = held.findLast(({ covers }) => covers)?.el
  const parts = [...document.body.children]
  const at = parts.findIndex((part) => front && part.contains(front))
  const layer = layerOf(parts[at])
  parts.forEach((part, i) => {
    const isBelow = at >= 0 && i !== at && (i < at ? layerOf(part) <= layer : layerOf(part) < layer)
    // Out of sight is only what speaks.
    part.toggleAttribute('inert', isBelow && !part.matches('.sr-only'))
  })
}

function layerOf(part: Element | undefined): number {
  return (part && Number.parseInt(getComputedStyle(part).zIndex, 10)) || 0
}

function onKey(event: KeyboardEvent): void {
  const front = held.at(-1)
  if (!front || event.defaultPrevented || isComposing(event)) return
  if (event.key === 'Escape') front.onEscape?.()
  if (event.key === 'Tab') keepFocusIn(front.el, event)
}

/** A Tab pressed inside a frame is only heard as it is let go, and has left the dialog by then. */
function bringBackFromFrame(event: KeyboardEvent): void {
  const front = held.at(-1)
  const isOutside = front && ![front.el, ...above].some((area) => area.contains(document.activeElement))
  if (isOutside && event.key === 'Tab') keepFocusIn(front.el, event)
}

function keepFocusIn(el: HTMLElement, tab: KeyboardEvent): void {
  const areas = [el, ...above.filter(isInFront)].map((area) => ({ area, stops: stopsIn(area) }))
  if (tab.shiftKey) for (const { stops } of areas.reverse()) stops.reverse()
  const focused = document.activeElement
  const at = areas.findIndex(({ area }) => area.contains(focused))
  const isAtStart = focused === areas[at]?.area
  if (at >= 0 && !isAtStart && focused !== areas[at]?.stops.at(-1)) return
  tab.preventDefault()
  const [next] = [...areas.slice(isAtStart ? at : at + 1), ...areas].flatMap(({ stops }) => stops)
  next?.focus()
}

function stopsIn(el: HTMLElement): HTMLElement[] {
  return [...el.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (stop) => stop.tabIndex >= 0 && !stop.matches(':disabled') && stop.getClientRects().length > 0,
  )
}

function isInFront(el: HTMLElement): boolean {
  const { left, top, width, height } = el.getBoundingClientRect()
  return el.contains(document.elementFromPoint(left + width / 2, top + height / 2))
}
