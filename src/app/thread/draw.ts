/**
 * Draws the open thread into the log. Opening a thread goes to its end; after that a reader at the bottom follows,
 * and one who scrolled up is never moved.
 */

import { APPVER } from '@/app-version'
import { getCurLang, t } from '@/i18n'
import { getReadyState, wsSendConfirmed } from '@/net/ws'
import {
  holdScroll,
  logEl,
  pinBottomSoon,
  pinInNextFrame,
  placeScroll,
  scrollBottom,
  scrollBottomIfPinned,
  scrollState,
} from '@/ui/bubble'
import { h } from '@/ui/dom'
import { inNextFrame } from '@/ui/frame'
import { captureAnchor, decorate, lastWindow, notePinned, restoreAnchor, windowFrom } from '@/ui/hist-tools'
import { icon } from '@/ui/icon'
import { emptyLog, isDrawn, patchLog } from '@/ui/log-patch'
import { agentKindIcon, agentKindLabel } from '@/util/agent-kind'
import { attempt } from '@/util/attempt'
import { isMasterId } from '@/util/brain-id'
import { akindOf } from '@/util/brain-name'
import type { HistEntry } from '@/util/hist-entry'
import { lineView } from '@/util/hist-frame'
import { interimTailCount } from '@/util/hist-merge'
import { inNativeShell } from '@/util/native-shell'
import { makeScreenNet } from '@/util/screen-net'
import { dupNarrationDrop } from '@/viewcore/narration-dup'
import { loginStands } from '../account'
import { chatHidden } from '../chat-shown'
import { markOrphanedLines } from '../voice-send'
import { deps } from './deps'
import { renderEntry } from './entry'
import { inLiveOrder } from './live-order'
import { entrySig } from './signature'
import { activeBrain, HS, hist } from './store'

/** A message of one line with its time stamp. */
const ENTRY_MIN_PX = 60

export const _net = makeScreenNet({
  render: () => renderThread(),
  send(report) {
    const open = getReadyState() === WebSocket.OPEN
    if (open) void wsSendConfirmed(report, { quiet: true })
    return open
  },
  surface: () => (inNativeShell() ? 'ios' : 'phone'),
  thread: () => (isMasterId(activeBrain) ? 'assistant' : 'agent'),
  ver: APPVER,
})

/** What the log shows. Null: it cannot be trusted, and is redrawn even while hidden. */
let drawnSig: string | null = null
let drawnThread = ''
let paintIsOwed = false
let opening = true
/** Since the last paint: how often news asked for a redraw. */
let newsInFrame = 0
/** Whether somebody was signed in at the last look; unknown until the start has settled whose history this is. */
let drawnForSomebody: boolean | undefined

/** The signature and the drawing both go by this one list. While nobody is signed in it is nobody's to see. */
export function currentThreadEntries(): HistEntry[] {
  return loginStands() ? inLiveOrder(lineView(HS, hist, activeBrain)) : []
}

/** `arriving`: entries that make their entrance when they stand at the very end. */
export function renderThread(arriving: readonly HistEntry[] = []): void {
  if (!mayDraw()) return
  const all = currentThreadEntries()
  if (opening || all.length === 0) drawAtBottom(all, visibleFirst(all))
  else if (scrollState().up) drawBehindReader(all, arriving)
  else if (draw(all, visibleFirst(all), arriving)) pinInNextFrame(false)
}

/** For history frames, which can come faster than the screen paints: the first is drawn at once, the rest together. */
export function renderNews(arriving?: readonly HistEntry[]): void {
  inNextFrame(catchUpWithNews)
  if (newsInFrame++ === 0) renderThread(arriving)
  else _net.noteRender()
}

/** Draws from index `from` on, and keeps what the reader looks at in its place. */
export function renderThreadKeep(from: number): void {
  if (!mayDraw()) return
  const anchor = captureAnchor()
  const place = scrollState().up ? () => restoreAnchor(anchor) : scrollBottom
  placeScroll(() => draw(currentThreadEntries(), from), place)
}

/** Draws from index `from` on; `place` then brings its target into view. */
export function renderThreadAt(from: number, place: () => void): void {
  if (mayDraw()) placeScroll(() => draw(currentThreadEntries(), from), place, true)
}

/** The first drawing after the start, from what the device remembered. */
export function restoreHist(): void {
  drawnForSomebody = loginStands()
  markOrphanedLines()
  const all = currentThreadEntries()
  if (all.length === 0 || (drawnSig !== null && logEl.firstChild)) return
  drawAtBottom(all, lastWindow(all))
  logEl.append(h('div', { class: 'histsep' }, t('hist.sep_above')))
  drawnSig = null
}

export function followLanguage(): void {
  if (drawnForSomebody) renderThread()
}

export function followLogin(): void {
  if (drawnForSomebody === undefined || drawnForSomebody === loginStands()) return
  drawnForSomebody = loginStands()
  drawnSig = null
  openAtBottom()
  renderThread()
}

/** The next drawing goes to the end of the thread, wherever the reader was. */
export function openAtBottom(): void {
  opening = true
}

export function paintOwed(): void {
  if (paintIsOwed) renderThread()
}

export function setThreadSig(sig: string | null): void {
  drawnSig = sig
}

/** Takes away the narration that the final text of a reply repeats. True when there was some. */
export function dropDupNarrationDom(text: string): boolean {
  const bubbles = [...logEl.querySelectorAll('.bubble.narration')]
  const said = bubbles.map((bubble) => bubble.querySelector('.ntext')?.textContent ?? '')
  const repeats = dupNarrationDrop(said, text)
  for (const at of repeats) bubbles[at]?.remove()
  return repeats.length > 0
}

function catchUpWithNews(): (() => void) | undefined {
  const behind = newsInFrame > 1
  newsInFrame = 0
  return behind ? renderInFrame : undefined
}

/**
 * Where to draw from for somebody at the bottom. When all of the window is new, they first get the end of it, which
 * is all they can see; what lies above follows a frame later.
 */
function visibleFirst(all: HistEntry[]): number {
  const from = lastWindow(all)
  const end = all.length - Math.ceil(screen.height / ENTRY_MIN_PX)
  if (end <= from || chatHidden()) return from
  if (all.slice(from, end + 1).some(isDrawn)) return from
  inNextFrame(() => () => inNextFrame(() => renderInFrame))
  return end
}

/** A pin that is asked for inside a frame would come one frame late. */
function renderInFrame(): void {
  renderThread()
  scrollBottomIfPinned()
}

/** Nothing is drawn behind the list, unless what stands in the log must go. */
function mayDraw(): boolean {
  _net.noteRender()
  paintIsOwed = chatHidden() && drawnSig !== null
  return !paintIsOwed
}

function drawAtBottom(all: HistEntry[], from: number): void {
  opening = false
  draw(all, from)
  pinBottomSoon()
  notePinned()
}

function drawBehindReader(all: HistEntry[], arriving: readonly HistEntry[]): void {
  const anchor = captureAnchor()
  holdScroll(() => draw(all, windowFrom(all), arriving))
  restoreAnchor(anchor)
}

/** False when the log already showed exactly this. */
function draw(all: HistEntry[], from: number, arriving: readonly HistEntry[] = []): boolean {
  const entries = all.slice(from)
  const kind = akindOf(activeBrain)
  // Time stamps and marks are worded in the language, and by the day, of their drawing.
  const setting = `${activeBrain} ${getCurLang()} ${new Date().getDate()}`
  const items = entries.map((entry) => ({ entry, sig: entrySig(entry, setting) }))
  const sig = [setting, kind, from, ...items.map((item) => item.sig)].join()
  const changed = sig !== drawnSig

  if (changed) {
    if (drawnThread !== activeBrain || entries.length === 0) emptyLog()
    drawnSig = sig
    drawnThread = activeBrain
    const entering = interimTailCount(entries, arriving) > 0 ? arriving : []
    patchLog(kindChip(kind), items, (entry) => renderEntry(entry, entering.includes(entry)))
    attempt('thread', deps.remountLive)
  }
  attempt('thread', () => decorate(from))
  return changed
}

/** An agent's thread begins with the name of its engine. */
function kindChip(kind: string): Element[] {
  if (!kind || kind === 'assistant') return []
  return [h('div', { class: 'threadkind' }, icon(agentKindIcon(kind)), agentKindLabel(kind))]
}
