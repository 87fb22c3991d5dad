/** Which entry a bubble shows, and with that: finding it again, keeping it in place, making it flash. */

import type { HistEntry } from '@/util/hist-entry'
import { idOf } from '@/viewcore/chat-list'
import { logEl } from '../bubble'

/** The bubbles at the top of the view, each with its distance from the log's upper edge. */
type Anchor = { entry: HistEntry; off: number }[]

const FLASH_MS = 1600
/** More than one, in case the first is the message that is being deleted. */
const ANCHOR_BUBBLES = 3

const entries = new WeakMap<Element, HistEntry>()
let flashing = ''
let flashTimer = 0

export function tagBubble(el: HTMLElement, entry: HistEntry): void {
  entries.set(el, entry)
  el.dataset.hid = idOf(entry)
  if (el.dataset.hid === flashing) el.classList.add('hflash')
}

export function entryOfBubble(el: Element): HistEntry | undefined {
  return entries.get(el)
}

export function bubbleOf(stamp: string): HTMLElement | null {
  return logEl.querySelector(`:scope > [data-hid="${stamp}"]`)
}

export function captureAnchor(): Anchor {
  const edge = logEl.getBoundingClientRect().top
  const anchor: Anchor = []
  for (const el of logEl.querySelectorAll<HTMLElement>(':scope > [data-hid]')) {
    const entry = entries.get(el)
    const { top, bottom } = el.getBoundingClientRect()
    if (entry && bottom > edge + 1 && anchor.push({ entry, off: top - edge }) === ANCHOR_BUBBLES) break
  }
  return anchor
}

export function restoreAnchor(anchor: Anchor): void {
  for (const { entry, off } of anchor) {
    // Live entries may share a stamp, and they change it when they get their number.
    const el = [...logEl.children].find((child) => entries.get(child) === entry) ?? bubbleOf(idOf(entry))
    if (!el) continue
    const drift = el.getBoundingClientRect().top - logEl.getBoundingClientRect().top - off
    if (Math.abs(drift) >= 1) logEl.scrollTop += drift
    return
  }
}

export function flash(stamp: string): void {
  endFlash()
  flashing = stamp
  bubbleOf(stamp)?.classList.add('hflash')
  flashTimer = window.setTimeout(endFlash, FLASH_MS)
}

function endFlash(): void {
  clearTimeout(flashTimer)
  bubbleOf(flashing)?.classList.remove('hflash')
  flashing = ''
}
