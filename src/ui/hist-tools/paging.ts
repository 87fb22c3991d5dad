/**
 * How much of a thread is drawn: its last entries, more of them as the reader nears the top, and only when all that
 * the device has is drawn, older pages from the cloud.
 */

import type { HistEntry } from '@/util/hist-entry'
import { compare } from '@/viewcore/chat-list'
import type { ChangeReason, Gap } from '@/viewcore/hist-sync'
import { logEl, scrollBottomIfPinned, scrollState } from '../bubble'
import { firstDrawn, startOfEntry } from '../log-patch'
import { chatOpen } from '../tabnav'
import { tools } from './deps'
import { type Row, type RowState, showRows } from './rows'

type TopState = ReturnType<typeof tools.sync.top>

const WIN_FIRST = 60
/** Taking a message off the top moves all others, and they are painted again. So it is done for many at a time. */
const WIN_SLACK = 20
const WIN_STEP = 40
const NEAR_TOP_PX = 240
const STILL_AT_TOP_PX = 2 * NEAR_TOP_PX
/** Outlasts the last delayed pin of an opened thread; until then the log's position says nothing about the reader. */
const PIN_SETTLE_MS = 1400
const FITS_PX = 4

let settling = false
let lookTimer = 0
/** The reasons for the redraw that waits for this task to end. */
const changes = new Set<ChangeReason>()

export function initPaging(): void {
  logEl.addEventListener('scroll', () => scrollState().up && nearTop(), { passive: true })
}

/** The first index of the window that a thread opens with. */
export function lastWindow(list: HistEntry[]): number {
  return Math.max(0, list.length - WIN_FIRST)
}

/** The first index to draw in a thread that is open. What a reader who scrolled up has on screen stays drawn. */
export function windowFrom(list: HistEntry[]): number {
  const from = Math.min(currentFrom(list), lastWindow(list))
  return scrollState().up || lastWindow(list) - from <= WIN_SLACK ? from : lastWindow(list)
}

export function currentFrom(list: HistEntry[]): number {
  const first = firstDrawn()
  const at = first ? list.findIndex((entry) => compare(entry, first) >= 0) : -1
  return at < 0 ? lastWindow(list) : at
}

export function notePinned(): void {
  settling = true
  clearTimeout(lookTimer)
  lookTimer = 0
  lookLater()
}

/** Puts the top row and the gap rows into a log that is drawn from index `from`. */
export function decorate(from: number): void {
  const top = tools.sync.top(tools.line())
  const first = logEl.querySelector(':scope > :not(.threadkind, .histrow)')
  const state = topState(top)
  const topRow = { key: 'top', state, before: first, tap: tapForOlder }
  // A gap above all that is drawn shows itself to whoever scrolls there.
  const gapRows = top.gaps.map(gapRow).filter(({ before }) => before !== first)
  showRows([...(from === 0 ? [topRow] : []), ...gapRows])
  if (from === 0 && state === 'blank' && !top.done) lookLater()
  // The thread on screen does not wait for its turn.
  for (const gap of top.gaps) if (gap.state === 'due' && chatOpen()) void tools.sync.fillGap(tools.line(), gap)
}

/** The empty `bk` means every thread. Changes of one task make one redraw. */
export function onSyncChange(bk: string, why: ChangeReason): void {
  if (bk && bk !== tools.line()) return
  if (changes.size === 0) queueMicrotask(showChanges)
  changes.add(why)
}

function showChanges(): void {
  const rowsOnly = [...changes].every((why) => why === 'start' || why === 'end')
  const nextStep = changes.has('page') && chatOpen() && logEl.scrollTop <= STILL_AT_TOP_PX
  changes.clear()
  if (rowsOnly && !chatOpen()) return
  const from = currentFrom(tools.list())
  const playing = logEl.querySelector<HTMLElement>('.voice.playing')
  if (!rowsOnly) tools.renderKeep(nextStep ? Math.max(0, from - WIN_STEP) : from)
  else redrawRows(from)
  // A tap stops a voice, and a deleted one can no longer be tapped.
  if (playing?.isConnected === false) playing.click()
}

function redrawRows(from: number): void {
  decorate(from)
  scrollBottomIfPinned()
}

export function nearTop(): void {
  if (settling || !chatOpen() || logEl.scrollTop > NEAR_TOP_PX) return
  const from = currentFrom(tools.list())
  if (from > 0) tools.renderKeep(Math.max(0, from - WIN_STEP))
  else void tools.sync.up(tools.line())
}

/**
 * For those who send no scroll event: a reader who reached the top too early, and a thread too short to scroll. One with
 * nothing in it has nothing to settle either.
 */
function lookLater(): void {
  if (firstDrawn()) lookTimer ||= window.setTimeout(look, PIN_SETTLE_MS)
  else queueMicrotask(look)
}

function look(): void {
  lookTimer = 0
  settling = false
  if (!chatOpen() || logEl.clientHeight === 0) return
  // Before the first full frame an older page would not know where it belongs.
  const fits = logEl.scrollHeight <= logEl.clientHeight + FITS_PX
  if (!fits || tools.sync.floor()) nearTop()
}

function tapForOlder(): void {
  void tools.sync.tap(tools.line())
}

/** A failure is never shown as the end of the history. */
function topState({ loading, failed, done }: TopState): RowState {
  if (loading) return firstDrawn() ? 'loading' : 'gap'
  if (failed) return 'retry'
  // An empty thread has its welcome, and nothing that could be earlier.
  return done && firstDrawn() ? 'done' : 'blank'
}

/** A gap says "Loading…" only while it is; otherwise it can be tapped. */
function gapRow(gap: Gap): Row {
  return {
    key: gap,
    state: gap.state === 'loading' || gap.state === 'due' ? 'gap' : gap.state,
    before: startOfEntry((entry) => compare(entry, gap.after) > 0) ?? null,
    tap: () => void tools.sync.fillGap(tools.line(), gap),
  }
}
