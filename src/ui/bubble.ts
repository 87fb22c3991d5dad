/** The message log: how bubbles, time stamps and the app's own notices land in it. Only a `.bubble` is a message. */

import { fmtTime } from '@/util/format'
import { countArrival, initScroll, mayTrim, pinInNextFrame } from './bubble/scroll'
import { h, idOf, setAttr, setText, textParts } from './dom'
import { renderMarkdown } from './mdrender'

export { announce, announceReply, initAnnouncer } from './announce'
export { eyeLevel } from './bubble/reading'
export {
  backToBottom,
  expectSeen,
  hasSeen,
  holdScroll,
  onScrollState,
  pinBottomSoon,
  pinInNextFrame,
  placeScroll,
  scrollBottom,
  scrollBottomIfPinned,
  scrollState,
} from './bubble/scroll'

/** A message and its time stamp are two nodes. */
const LOG_DOM_MAX = 300
const DAY_LOOK_MS = 60_000

export let logEl: HTMLElement
let landingAbove: Element | undefined

/** The text as written, for copy and quote: a drawn reply has lost its markers. */
const rawTexts = new WeakMap<Element, string>()

export function initBubble(log: HTMLElement): void {
  logEl = log
  initScroll(log)
  followDay()
}

/** An empty bubble at the end of the log. `side` is "me" or "cc", with any further classes behind it. */
export function bubble(side: string): HTMLElement {
  return landMessage(emptyBubble(side), side)
}

/** Only the assistant's text is Markdown; what the user typed stays as typed. */
export function textBubble(side: string, text = ''): HTMLElement {
  const el = emptyBubble(side)
  rawTexts.set(el, text)
  if (side === 'cc') renderMarkdown(text, el)
  else el.append(...textParts(text))
  // Only now: in the page each of its elements would cost more.
  return landMessage(el, side)
}

export function stamp(side: string, ts: number): HTMLElement {
  const el = h('div', { class: `time ${side}` })
  setStamp(el, ts)
  return land(el, side)
}

export function setStamp(el: Element, ts: number): void {
  setAttr(el, 'data-ts', String(ts || 0))
  setText(el, fmtTime(ts))
}

export function isNoticeKind(kind: string | undefined): boolean {
  return kind === 'notice'
}

/** A message of the app itself, not of the assistant. */
export function appendNote({ text }: { text?: string }): HTMLElement {
  const words = h('div', { class: 'app-note-t' })
  renderMarkdown(text, words)
  const tag = h('span', { class: 'app-note-tag' }, 'App')
  return landMessage(h('div', { class: 'app-note', role: 'note' }, tag, words), 'cc')
}

export function rawTextOf(el: Element): string | undefined {
  return rawTexts.get(el)
}

export function rememberRawText(el: Element, text = ''): void {
  rawTexts.set(el, text)
}

/** What `draw` appends to the log lands above `next` instead, where it belongs. */
export function landAbove<Result>(next: Element | undefined, draw: () => Result): Result {
  landingAbove = next
  try {
    return draw()
  } finally {
    landingAbove = undefined
  }
}

/** At the end of the log, but above the residents that stay below every message. */
export function appendAboveResidents<El extends Element>(el: El): El {
  if (landingAbove?.parentNode === logEl) return logEl.insertBefore(el, landingAbove)
  let below: Element | null = null
  for (let node = logEl.lastElementChild; node?.hasAttribute('data-below'); node = node.previousElementSibling)
    below = node
  return logEl.insertBefore(el, below)
}

/** At midnight, and in another time zone, the times that stand in the log read differently. */
function followDay(): void {
  const today = () => `${new Date().toDateString()} ${new Date().getTimezoneOffset()}`
  let drawnFor = today()
  function look(): void {
    if (document.hidden || today() === drawnFor) return
    drawnFor = today()
    for (const el of logEl.querySelectorAll<HTMLElement>('.time[data-ts]')) setStamp(el, Number(el.dataset.ts))
  }
  document.addEventListener('visibilitychange', look)
  setInterval(look, DAY_LOOK_MS)
}

function emptyBubble(side: string): HTMLElement {
  const el = h('div', { class: `bubble ${side}` })
  // The eye tells the speakers apart by their side; a screen reader needs a word, and then the message itself.
  if (isOwn(side)) {
    setAttr(el, 'role', 'group')
    setAttr(el, 'aria-labelledby', `myname ${idOf(el)}`)
  }
  return el
}

function landMessage(el: HTMLElement, side: string): HTMLElement {
  if (!isOwn(side)) countArrival()
  return land(el, side)
}

function land(el: HTMLElement, side: string): HTMLElement {
  appendAboveResidents(el)
  if (mayTrim()) {
    for (let excess = logEl.childElementCount - LOG_DOM_MAX; excess > 0; excess--) logEl.firstElementChild?.remove()
  }
  pinInNextFrame(isOwn(side))
  return el
}

function isOwn(side: string): boolean {
  return /^me(\s|$)/.test(side)
}
