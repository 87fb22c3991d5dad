/**
 * When the open thread is drawn, and how much of it. Opening a thread goes to its end; after that a reader at the bottom follows,
 * and one who scrolled up is never moved.
 */

import { APPVER } from '@/app-version'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { getReadyState, wsSendConfirmed } from '@/net/ws'
import {
  appendAboveResidents,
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
import { lastWindow, notePinned, windowFrom } from '@/ui/hist-tools'
import { isDrawn, markStale } from '@/ui/log-patch'
import { chatHidden } from '@/ui/tabnav'
import type { HistEntry } from '@/util/hist-entry'
import { lineView } from '@/util/hist-frame'
import { inNativeShell } from '@/util/native-shell'
import { makeScreenNet } from '@/util/screen-net'
import { onWipe } from '@/util/wipe'
import { loginStands } from '../account'
import { deps } from './deps'
import { type EntryViews, NEEDS_VIEW, views } from './entry'
import { inLiveOrder } from './live-order'
import { logIsTrusted, noteLogChanged, paint, setThreadSig } from './paint'
import { HS, hist } from './store'

/** A message of one line with its time stamp. */
const ENTRY_MIN_PX = 60
/** As many bubbles of Markdown as a slow phone lays out and paints without keeping a finger waiting. */
const NEWS_PER_FRAME = 3

export const _net = makeScreenNet({
  render: () => renderThread(),
  liveBusy: () => deps.liveBusy(),
  coveredByLive: (entry) => deps.coveredByLive(entry),
  send(report) {
    const open = getReadyState() === WebSocket.OPEN
    if (open) void wsSendConfirmed(report, { quiet: true })
    return open
  },
  surface: () => (inNativeShell() ? 'ios' : 'phone'),
  thread: () => (activeBrain === 'assistant' ? 'assistant' : 'agent'),
  ver: APPVER,
})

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
  if (newsWaits) setThreadSig(null)
  inNextFrame(catchUpWithNews)
  drawForReader(all.slice(0, end), arriving)
}

/** Draws from index `from` on, and keeps what the reader looks at in its place. */
export function renderThreadKeep(from: number): void {
  if (!mayDraw()) return
  placeScroll(() => paint(currentThreadEntries(), from), scrollState().up ? undefined : scrollBottom)
}

/** Draws from index `from` on; `place` then brings its target into view. */
export function renderThreadAt(from: number, place: () => void): void {
  if (mayDraw()) placeScroll(() => paint(currentThreadEntries(), from), place, true)
}

/** For what the entries' own fields do not tell: a view that arrived, a picture that has become known. */
export function redrawEntries(test: (entry: HistEntry) => boolean): void {
  if (!markStale(test)) return
  noteLogChanged()
  renderThread()
}

/** A block brings the views of its kinds of entry. */
export function setEntryViews(given: Partial<EntryViews>): void {
  Object.assign(views, given)
  const needs = Object.entries(NEEDS_VIEW).filter(([name]) => name in given)
  redrawEntries((entry) => needs.some(([, needsIt]) => needsIt(entry)))
}

/** The first drawing after the start, from what the device remembered. */
export function restoreHist(): void {
  drawnForSomebody = loginStands()
  // Behind the list it waits until somebody looks. The log is still empty: nothing in it must go.
  if (chatHidden()) setThreadSig('')
  if (!mayDraw()) return
  const all = currentThreadEntries()
  if (all.length === 0 || (logIsTrusted() && logEl.firstChild)) return
  drawAtBottom(all, lastWindow(all))
  appendAboveResidents(h('div', { class: 'histsep' }, t('hist.sep_above')))
  setThreadSig(null)
}

export function followLanguage(): void {
  if (drawnForSomebody) renderThread()
}

export function followLogin(): void {
  if (drawnForSomebody === undefined || drawnForSomebody === loginStands()) return
  drawnForSomebody = loginStands()
  setThreadSig(null)
  openAtBottom()
  renderThread()
}

onWipe('what the log has drawn', () => setThreadSig(null))
onWipe('transcript', renderThread)

/** The next drawing goes to the end of the thread, wherever the reader was. */
export function openAtBottom(): void {
  opening = true
}

export function paintOwed(): void {
  if (paintIsOwed) renderThread()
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
  paintIsOwed = chatHidden() && logIsTrusted()
  return !paintIsOwed
}

function drawForReader(all: HistEntry[], arriving: readonly HistEntry[] = []): void {
  if (opening || all.length === 0) drawAtBottom(all, visibleFirst(all, lastWindow(all)))
  else if (scrollState().up) holdScroll(() => paint(all, windowFrom(all), arriving))
  else if (paint(all, visibleFirst(all, windowFrom(all)), arriving)) pinInNextFrame(false)
}

function drawAtBottom(all: HistEntry[], from: number): void {
  opening = false
  paint(all, from)
  pinBottomSoon()
  notePinned()
}
