/** Which entry a bubble shows, and with that: finding it again, making it flash. */

import type { HistEntry } from '@/util/hist-entry'
import { idOf } from '@/viewcore/chat-list'
import { logEl } from '../bubble'

const FLASH_MS = 1600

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
