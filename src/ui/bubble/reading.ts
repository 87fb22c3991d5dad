/**
 * Which lines of the log somebody has before them, and how far these have moved within it since. A line that was drawn
 * anew, as when live words become a message, is known by its text.
 */

interface Line {
  el: Element
  top: number
}

/** Nobody reads the rest: times, pictures, the bar of a voice message. */
const WORDS = '.md *, .bubble:not(.vbubble), .transcript'
/** What holds lines of its own. */
const BLOCKS = '.bubble, .als, .als-p, .transcript, .md-list'
const LINES = `:scope > *, :is(${BLOCKS}) > *`

let log: HTMLElement
let sizes: ResizeObserver
let rows: MutationObserver
let watching = false
/** Those in view and the one above, the likeliest to be read first. */
let lines: Line[] = []
/** Where the eye was with these, and how wide the log. */
let noted = { eye: 0, width: 0 }
let tapped: Line | undefined

/** `onChange` runs before the next paint, whenever something in the log has come, gone, or changed its size. */
export function initReading(logEl: HTMLElement, onChange: () => void): void {
  log = logEl
  sizes = new ResizeObserver(onChange)
  rows = new MutationObserver(followRows)
  log.addEventListener('click', ({ target }) => target instanceof Element && holdTapped(target), { capture: true })
}

/** Only for somebody who reads: at the bottom, where messages can come in floods, nothing has to keep its place. */
export function watchLines(on: boolean): void {
  if (on === watching) return
  watching = on
  if (on) {
    rows.observe(log, { childList: true })
    for (const el of [log, ...log.children]) sizes.observe(el)
  } else {
    rows.disconnect()
    sizes.disconnect()
  }
}

function followRows(changes: MutationRecord[]): void {
  const touched = new Set(changes.flatMap(({ addedNodes, removedNodes }) => [...addedNodes, ...removedNodes]))
  for (const el of touched) if (el instanceof Element) sizes.unobserve(el)
  for (const el of touched) if (el instanceof Element && el.parentNode === log) sizes.observe(el)
  // What is observed anew reports at once, also when rows have only gone.
  sizes.unobserve(log)
  sizes.observe(log)
}

/** What a tap unfolds must not push its own key away. */
function holdTapped(el: Element): void {
  const line = { el, top: topInLog(el) }
  tapped = line
  const letGo = () => {
    if (tapped === line) tapped = undefined
  }
  requestAnimationFrame(() => requestAnimationFrame(letGo))
}

/** The height on the screen at which the eye mostly is. */
export function eyeLevel({ top, height } = log.getBoundingClientRect()): number {
  return top + height / 3
}

/** `rest`: what is left of an earlier movement, too little to be put right. */
export function noteLines(rest = 0): void {
  const view = log.getBoundingClientRect()
  const { top, bottom, height } = view
  const eye = eyeLevel(view)
  const first = firstBelow(log.children, top)
  tapped = undefined
  noted = { eye, width: view.width }
  lines = [log.children[first - 1] ?? [], linesFrom(log.children, first, top, bottom)]
    .flat()
    .map((el) => {
      const box = el.getBoundingClientRect()
      const away = Math.max(0, box.top - eye, eye - box.bottom) + (el.matches(WORDS) ? 0 : height)
      return { el, top: box.top + log.scrollTop - rest, away }
    })
    .sort((a, b) => a.away - b.away)
}

/** How far the first line that is left has moved. On a phone that was turned the eye has moved, too. */
export function driftOfLines(): number {
  const view = log.getBoundingClientRect()
  const turned = view.width === noted.width ? 0 : noted.eye - eyeLevel(view)
  let all: Element[] | undefined
  for (const { el, top } of tapped ? [tapped, ...lines] : lines) {
    if (isShown(el)) return topInLog(el) - top + turned
    if (!el.textContent.trim()) continue
    all ??= [...log.querySelectorAll(LINES)]
    const distance = (other: Element) => Math.abs(topInLog(other) - top)
    const [twin] = all
      .filter((other) => other.textContent === el.textContent && isShown(other))
      .sort((a, b) => distance(a) - distance(b))
    if (twin) return topInLog(twin) - top + turned
  }
  return 0
}

function linesFrom(all: HTMLCollection, first: number, top: number, bottom: number): Element[] {
  const found: Element[] = []
  for (let at = first; at < all.length; at++) {
    const el = all[at]
    if (!el || el.getBoundingClientRect().top >= bottom) break
    if (!hasBox(el)) continue
    const own = el.matches(BLOCKS) ? linesFrom(el.children, firstBelow(el.children, top), top, bottom) : []
    found.push(...(own.length > 0 ? own : [el]))
  }
  return found
}

/** The first that reaches below `edge`. There can be thousands. */
function firstBelow(all: HTMLCollection, edge: number): number {
  let [from, to] = [0, all.length]
  while (from < to) {
    const middle = (from + to) >> 1
    let el = all[middle]
    while (el && !hasBox(el)) el = el.nextElementSibling ?? undefined
    if (!el || el.getBoundingClientRect().bottom > edge) to = middle
    else from = middle + 1
  }
  return from
}

/** A folded text still has its lines, out of sight below its end. */
function isShown(el: Element): boolean {
  if (!log.contains(el) || !hasBox(el)) return false
  const fold = el.closest('.transcript')
  return !fold || fold === el || el.getBoundingClientRect().top < fold.getBoundingClientRect().bottom
}

function hasBox(el: Element): boolean {
  return el.getClientRects().length > 0
}

function topInLog(el: Element): number {
  return el.getBoundingClientRect().top + log.scrollTop
}
