/** Says what is new to a screen reader. The log itself stays silent: every redraw would be read out whole. */

import { onWipe } from '@/util/wipe'
import { h } from './dom'

/** Long enough to be picked up; afterwards the words would only be met twice by someone who walks the page. */
const KEEP_MS = 5000
export const ANNOUNCED_MAX = 10

let region: HTMLElement | undefined
let sweepTimer = 0

export function initAnnouncer(liveRegion: HTMLElement): void {
  region = liveRegion
}

export function announce(text: string): void {
  if (!region || !text) return
  if (region.childElementCount >= ANNOUNCED_MAX) region.firstElementChild?.remove()
  region.append(h('p', null, text))
  clearTimeout(sweepTimer)
  sweepTimer = window.setTimeout(silenceAnnouncer, KEEP_MS)
}

function silenceAnnouncer(): void {
  region?.replaceChildren()
}
onWipe('watchdogs and notices', silenceAnnouncer)
