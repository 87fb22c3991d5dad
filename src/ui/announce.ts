/** Says what is new to a screen reader. The log itself stays silent: every redraw would be read out whole. */

import { after } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { h } from './dom'
import { chatOpen } from './tabnav'

/** Long enough to be picked up; afterwards the words would only be met twice by someone who walks the page. */
const KEEP_MS = 5000
/** Nobody is read to faster than this, and every addition costs the whole page a layout. */
const GAP_MS = 500
const ANNOUNCED_MAX = 10

let region: HTMLElement | undefined
let waiting: string[] = []
let cancelGap: (() => void) | undefined
let sweepTimer = 0
let lastState = ''

export function initAnnouncer(liveRegion: HTMLElement): void {
  region = liveRegion
}

/** In a flood only the latest are told. */
export function announce(...texts: string[]): void {
  waiting = [...waiting, ...texts.filter(Boolean)].slice(-ANNOUNCED_MAX)
  if (!cancelGap) tellWaiting()
}

/** How things stand. What has passed before it was told is no news any more. */
export function announceState(text: string): void {
  waiting = waiting.filter((words) => words !== lastState)
  lastState = text
  if (!text) return
  waiting.push(text)
  cancelGap ??= after(GAP_MS, tellWaiting)
}

/** The words of an answer in the open thread. Behind the list its dot tells of it. */
export function announceReply(...texts: string[]): void {
  if (chatOpen()) announce(...texts)
}

function tellWaiting(): void {
  cancelGap = undefined
  if (!region || waiting.length === 0) return
  region.append(...waiting.splice(0).map((text) => h('p', null, text)))
  while (region.childElementCount > ANNOUNCED_MAX) region.firstElementChild?.remove()
  cancelGap = after(GAP_MS, tellWaiting)
  clearTimeout(sweepTimer)
  sweepTimer = window.setTimeout(silenceAnnouncer, KEEP_MS)
}

function silenceAnnouncer(): void {
  waiting = []
  region?.replaceChildren()
}
onWipe('watchdogs and notices', silenceAnnouncer)
