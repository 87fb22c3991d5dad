/** The assistant's thinking, folded away above its reply. A fold is no message: plain text, never a bubble. */

import { t } from '@/i18n'
import type { HistEntry } from '@/util/hist-entry'
import { trimSet } from '@/util/misc'
import { asText } from '@/util/read'
import { onWipe } from '@/util/wipe'
import { appendAboveResidents, placeScroll, scrollBottomIfPinned } from './bubble'
import { h, setText } from './dom'
import { leave, reside } from './log-patch'

type Thought = Pick<HistEntry, 'r' | 'thinking' | 'rid' | 'seq'> & { ts?: number }

const LIVE_ID = 'live'
const SEEN_MAX = 200

/** By id, so that an open fold survives every redraw. */
const openIds = new Set<string>()
const seenIds = new Set<string>()
let live: { fold: HTMLElement; body: HTMLElement } | undefined
/** The live fold was open when it went; the reply's own fold is to open in its place. */
let handOver = false

export function appendThinkFold(entry: Thought): HTMLElement | undefined {
  if (!entry.thinking || !hasThinking(entry)) return undefined
  const id = entry.rid || `${entry.seq ?? 0}_${entry.ts ?? 0}`
  // A full redraw draws the old entries first, and none of them is the reply that was being thought about.
  if (handOver && !seenIds.has(id)) {
    openIds.add(id)
    handOver = false
  }
  seenIds.add(id)
  trimSet(seenIds, SEEN_MAX)
  const cut = entry.thinking.truncated === true && h('div', { class: 'tk-cut' }, t('think.truncated'))
  return appendAboveResidents(foldAround(id, foldBody(entry.thinking.text, cut)))
}

/** Shows all that was thought so far in the running turn, at the end of the log. */
export function liveThinkFold(thinking = ''): void {
  const text = thinking.trim()
  if (!text) {
    dropLiveThink()
    return
  }
  if (live) setText(live.body, text)
  else {
    const body = foldBody(text)
    live = { body, fold: foldAround(LIVE_ID, body) }
    live.fold.classList.add('tk-live')
  }
  reside(live.fold, { end: 'thinking' })
  scrollBottomIfPinned()
}

export function dropLiveThink(): void {
  if (openIds.delete(LIVE_ID)) handOver = true
  if (!live) return
  leave(live.fold)
  live = undefined
  // The log is shorter now. Whoever follows it has not scrolled up by that.
  scrollBottomIfPinned()
}

export function resetThinkFolds(): void {
  dropLiveThink()
  openIds.clear()
  seenIds.clear()
  handOver = false
}
onWipe('what the log has drawn', resetThinkFolds)

function foldBody(text: string, cut?: HTMLElement | false): HTMLElement {
  return h('div', { class: 'tk-b', dir: 'auto' }, text, cut)
}

function foldAround(id: string, body: HTMLElement): HTMLElement {
  const head = h(
    'button',
    { type: 'button', class: 'tk-h', onclick: toggle },
    h('span', { class: 'tk-ht' }, t('think.fold')),
    h('span', { class: 'tk-arw', 'aria-hidden': 'true' }, '›'),
  )
  const fold = h('div', { class: 'tk' }, head, body)
  paint()
  return fold

  function toggle(click: Event): void {
    click.stopPropagation()
    if (!openIds.delete(id)) openIds.add(id)
    // Whoever unfolds more than fits is reading now. But what is still being thought is followed from here on.
    if (id === LIVE_ID) scrollBottomIfPinned()
    id === LIVE_ID ? paint() : placeScroll(paint)
  }

  function paint(): void {
    const open = openIds.has(id)
    fold.classList.toggle('open', open)
    head.ariaExpanded = String(open)
    body.hidden = !open
  }
}

function hasThinking(entry: Thought): boolean {
  return entry.r === 'cc' && asText(entry.thinking?.text).trim() !== ''
}
