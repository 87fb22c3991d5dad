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
import { adoptNodes, emptyLog, isDrawn, patchLog } from '@/ui/log-patch'
import { agentKindIcon, agentKindLabel } from '@/util/agent-kind'
import { attempt } from '@/util/attempt'
import { isMasterId } from '@/util/brain-id'
import { akindOf } from '@/util/brain-name'
import type { HistEntry } from '@/util/hist-entry'
import { lineView } from '@/util/hist-frame'
import { interimTailCount } from '@/util/hist-merge'
import { inNativeShell } from '@/util/native-shell'
import { makeScreenNet } from '@/util/screen-net'
import { onWipe } from '@/util/wipe'
import { idOf } from '@/viewcore/chat-list'
import { dupNarrationDrop } from '@/viewcore/narration-dup'
import { loginStands } from '../account'
import { chatHidden } from '../chat-shown'
import { markOrphanedLines } from '../voice-send'
import { deps } from './deps'
import { renderEntry, restamp } from './entry'
import { inLiveOrder } from './live-order'
import { entrySig, isPlainMessage } from './signature'
import { activeBrain, HS, hist } from './store'

/** A message of one line with its time stamp. */
const ENTRY_MIN_PX = 60
/** As many bubbles of Markdown as a slow phone lays out and paints without keeping a finger waiting. */
const NEWS_PER_FRAME = 3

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
/** News was drawn since the last frame began; and more of it waits for the next. */
let drewNews = false
let newsWaits = false
/** Whether somebody was signed in at the last look; unknown until the start has settled whose history this is. */
let drawnForSomebody: boolean | undefined

/** The signature and the drawing both go by this one list. While nobody is signed in it is nobody's to see. */
export function currentThreadEntries(): HistEntry[] {
  return loginStands() ? inLiveOrder(lineView(HS, hist, activeBrain)) : []
}

export function renderThread(): void {
  if (mayDraw()) drawForReader(currentThreadEntries())
}

/**
 * For history frames, which can come faster than the screen paints: the first is drawn at once, the rest a few to a
 * frame. `arriving`: entries that make their entrance when they stand at the very end.
 */
export function renderNews(arriving?: readonly HistEntry[]): void {
  if (!mayDraw()) return
  newsWaits = drewNews
  if (newsWaits) return
  const all = currentThreadEntries()
  const end = endOfPortion(all)
  drewNews = true
  newsWaits = end < all.length
  // A portion that only looked like the last one would never be followed by the next.
  if (newsWaits) drawnSig = null
  inNextFrame(catchUpWithNews)
  drawForReader(all.slice(0, end), arriving)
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

/** Books a bubble that was drawn live, and the time below it. A plain message keeps both when the history confirms it. */
export function keepLiveBubble(entry: HistEntry, bubble: Element): void {
  const time = bubble.nextElementSibling
  const sig = isPlainMessage(entry) ? entrySig(entry, currentSetting()) : ''
  if (time) adoptNodes({ entry, sig, stamp: '' }, [bubble, time])
  // Should the entry be deleted before the next drawing, the thread would look unchanged and leave the bubble standing.
  drawnSig &&= ''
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
  drewNews = false
  return newsWaits ? pinnedAfter(renderNews) : undefined
}

/** More than a screenful is not worth watching go by, and comes in one step. */
function endOfPortion(all: HistEntry[]): number {
  const drawnTo = all.findLastIndex(isDrawn) + 1
  if (drawnTo === 0 || all.length - drawnTo > screenful()) return all.length
  return Math.min(all.length, drawnTo + NEWS_PER_FRAME)
}

function screenful(): number {
  return Math.ceil(screen.height / ENTRY_MIN_PX)
}

/**
 * Where to draw from for somebody at the bottom. When all of the window is new, they first get the end of it, which
 * is all they can see; what lies above follows a frame later.
 */
function visibleFirst(all: HistEntry[], from: number): number {
  const end = all.length - screenful()
  if (end <= from || chatHidden()) return from
  if (all.slice(from, end + 1).some(isDrawn)) return from
  inNextFrame(() => () => inNextFrame(() => pinnedAfter(renderThread)))
  return end
}

/** A pin that is asked for inside a frame would come one frame late. */
function pinnedAfter(render: () => void): () => void {
  return () => {
    render()
    scrollBottomIfPinned()
  }
}

/** Nothing is drawn behind the list, unless what stands in the log must go. */
function mayDraw(): boolean {
  _net.noteRender()
  paintIsOwed = chatHidden() && drawnSig !== null
  return !paintIsOwed
}

function drawForReader(all: HistEntry[], arriving: readonly HistEntry[] = []): void {
  if (opening || all.length === 0) drawAtBottom(all, visibleFirst(all, lastWindow(all)))
  else if (scrollState().up) drawBehindReader(all, arriving)
  else if (draw(all, visibleFirst(all, windowFrom(all)), arriving)) pinInNextFrame(false)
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
  const setting = currentSetting()
  const items = entries.map((entry) => ({ entry, sig: entrySig(entry, setting), stamp: idOf(entry) }))
  const sig = [setting, kind, from, ...items.map((item) => `${item.stamp} ${item.sig}`)].join()
  const changed = sig !== drawnSig

  if (changed) {
    if (drawnThread !== activeBrain || entries.length === 0) emptyLog()
    drawnSig = sig
    drawnThread = activeBrain
    const entering = interimTailCount(entries, arriving) > 0 ? arriving : []
    patchLog(kindChip(kind), items, { draw: (entry) => renderEntry(entry, entering.includes(entry)), restamp })
    attempt('thread', deps.remountLive)
  }
  attempt('thread', () => decorate(from))
  return changed
}

/** Time stamps and marks are worded in the language, and by the day, of their drawing. */
function currentSetting(): string {
  return `${activeBrain} ${getCurLang()} ${new Date().getDate()}`
}

/** An agent's thread begins with the name of its engine. */
function kindChip(kind: string): Element[] {
  if (!kind || kind === 'assistant') return []
  return [h('div', { class: 'threadkind' }, icon(agentKindIcon(kind)), agentKindLabel(kind))]
}

onWipe('what the log has drawn', () => setThreadSig(null))
onWipe('transcript', renderThread)
