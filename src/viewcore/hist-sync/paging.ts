/**
 * Older history, page by page: above all that a thread has, when the reader reached the top, and into the gaps that an
 * absence or a jump has left. A run asks for a few pages by itself and then waits for a tap.
 */

import { attemptAsync } from '@/util/attempt'
import { entriesIn, type HistEntry } from '@/util/hist-entry'
import { sleep } from '@/util/wait'
import { compare, idOf, seqOf, sorted, timeOf } from '../chat-list'
import {
  admitEpoch,
  ask,
  bkOf,
  cache,
  closeGapsIn,
  type Gap,
  knownOf,
  type LineState,
  lineOf,
  type Position,
  type Sync,
  tell,
  tellIfRefused,
} from './state'

export const AUTO_PAGES = 5
export const PAGE_LIMIT = 100
/** After a long absence every thread has a gap; they take turns, so that the line stays free for what is typed. */
const CHECKS_AT_ONCE = 3
/** Enough to see that nothing was missed in a quiet thread. */
const CHECK_LIMIT = 10

/** The paging state of a thread, for the rows of the log. */
export function top(sync: Sync, bk: string) {
  const { loading, done, failed, gaps } = lineOf(sync, bk)
  return { loading, done, failed, gaps: [...gaps] }
}

/** Fetches what lies above all that the thread has. After a failure that waits for a tap, or the next full frame. */
export async function up(sync: Sync, bk: string): Promise<void> {
  const line = lineOf(sync, bk)
  if (line.loading || line.done || line.failed) return
  line.loading = true
  await run(sync, bk, () => pageUp(sync, bk, line))
  line.loading = false
  tell(sync, bk, 'end')
}

/** The user tries again. */
export function tap(sync: Sync, bk: string): Promise<void> {
  lineOf(sync, bk).failed = false
  return up(sync, bk)
}

/** Fetches a few pages. Unless the gap is closed by then it stays, so that the log can show it. */
export async function fillGap(sync: Sync, bk: string, gap: Gap): Promise<void> {
  await runInGap(sync, bk, gap, async (line) => {
    let pages = 0
    const nextPage = gap.from === 'above' ? pageDownGap : pageUpGap
    while (isOpen(sync, bk, gap) && pages < AUTO_PAGES && (await nextPage(sync, bk, line, gap))) pages++
    gap.state = isOpen(sync, bk, gap) && pages < AUTO_PAGES ? 'retry' : 'more'
  })
}

/**
 * Finds out whether anything is missing in a gap that a full frame has opened, once that frame is shown. What is, comes
 * when somebody opens the thread.
 */
export async function checkInTurn(sync: Sync, bk: string, gap: Gap): Promise<void> {
  const { gapChecks } = sync
  await sleep(0)
  if (gapChecks.active < CHECKS_AT_ONCE) gapChecks.active++
  else await new Promise<void>((go) => gapChecks.waiting.push(go))
  if (isUnchecked(gap)) {
    await runInGap(sync, bk, gap, async (line) => {
      await pageUpGap(sync, bk, line, gap, CHECK_LIMIT)
      gap.state = 'due'
    })
  }
  const next = gapChecks.waiting.shift()
  if (next) next()
  else gapChecks.active--
}

export function isUnchecked({ state, cursor }: Gap): boolean {
  return state === 'due' && !cursor
}

async function runInGap(sync: Sync, bk: string, gap: Gap, work: (line: LineState) => Promise<void>): Promise<void> {
  if (gap.state === 'loading' || !isOpen(sync, bk, gap)) return
  gap.state = 'loading'
  await run(sync, bk, () => work(lineOf(sync, bk)))
  tell(sync, bk, 'end')
}

function isOpen({ lines }: Sync, bk: string, gap: Gap): boolean {
  return lines.get(bk)?.gaps.has(gap) ?? false
}

async function run(sync: Sync, bk: string, work: () => Promise<void>): Promise<void> {
  tell(sync, bk, 'start')
  await attemptAsync('hist-sync', work)
}

async function pageUp(sync: Sync, bk: string, line: LineState): Promise<void> {
  const [oldest] = sorted(knownOf(sync, bk))
  const at = positionAbove(sync, bk, line, oldest)
  if (!at && oldest && (await pageAround(sync, bk, line, oldest))) return
  const next = at ?? { cursor: line.cursor, floor: sync.floor }
  const page = await olderPage(sync, bk, line, next, { isNewest: !oldest })
  line.failed = !page
  if (page) Object.assign(line, { cursor: next.cursor, cursorAt: page[0] && idOf(page[0]), done: !next.cursor })
}

/** Known for the oldest entry of the last page, and of the last full frame. */
function positionAbove({ floor, ticket }: Sync, bk: string, line: LineState, oldest?: HistEntry): Position | undefined {
  // Of a thread that did not fit, entries may lie above the floor.
  if (!oldest) return {}
  if (line.cursorAt === idOf(oldest)) return { cursor: line.cursor, floor }
  const oldestOfFrame = ticket?.oldest.get(bk)
  return oldestOfFrame && idOf(oldestOfFrame) === idOf(oldest) ? { floor } : undefined
}

/** Any other entry is asked for together with its neighbours. False when that told nothing. */
async function pageAround(sync: Sync, bk: string, line: LineState, oldest: HistEntry): Promise<boolean> {
  const query = { brain: bk, around: seqOf(oldest), aroundTs: timeOf(oldest), limit: PAGE_LIMIT }
  const { result } = await ask(sync.io.page, query)
  if (sync.lines.get(bk) !== line) return true
  const window = entriesIn(result.entries)
  if (!window.some((entry) => idOf(entry) === idOf(oldest)) || !admitEpoch(sync, bk, result.resetEpoch)) return false
  const older = window.filter((entry) => compare(entry, oldest) < 0)
  line.done = older.length === 0
  cache(sync, bk, older)
  tell(sync, bk, 'page')
  return true
}

/** False when it failed. */
async function pageUpGap(sync: Sync, bk: string, line: LineState, gap: Gap, limit?: number): Promise<boolean> {
  const page = await olderPage(sync, bk, line, gap, { limit })
  if (page && (!gap.cursor || page.some((entry) => compare(entry, gap.after) <= 0))) line.gaps.delete(gap)
  return Boolean(page)
}

async function pageDownGap(sync: Sync, bk: string, line: LineState, gap: Gap): Promise<boolean> {
  const { ok, result } = await ask(sync.io.page, { brain: bk, after: gap.cursor, limit: PAGE_LIMIT })
  if (!ok || sync.lines.get(bk) !== line) return false
  const page = sorted(entriesIn(result.entries))
  const last = page.at(-1) ?? gap.after
  const met = knownOf(sync, bk).some((known) => compare(known, last) === 0)
  closeGapsIn(line, page)
  cache(sync, bk, page)
  gap.after = last
  gap.cursor = String(result.newerCursor)
  if (met || !result.hasNewer || !result.newerCursor) line.gaps.delete(gap)
  tell(sync, bk, 'page')
  return true
}

/**
 * The next page from here, oldest first, or nothing when it failed, was refused, or the thread was cleared meanwhile.
 * Moves the position on; without a cursor then, there is nothing older.
 */
async function olderPage(
  sync: Sync,
  bk: string,
  line: LineState,
  at: Position,
  { limit = PAGE_LIMIT, isNewest = false } = {},
): Promise<HistEntry[] | undefined> {
  const { cursor, floor } = at
  const answer = await ask(sync.io.page, { brain: bk, limit, floor, cursor })
  if (sync.lines.get(bk) !== line) return undefined
  if (answer.status === 400 && cursor) {
    at.cursor = undefined
    return olderPage(sync, bk, line, at, { limit })
  }
  tellIfRefused(sync, answer)
  const { entries, olderCursor, hasMore, resetEpoch } = answer.result
  if (!answer.ok || !admitEpoch(sync, bk, resetEpoch)) return undefined

  const all = sorted(entriesIn(entries))
  const page = isNewest ? beforeNews(sync, bk, all) : all
  at.cursor = hasMore && page.length > 0 && olderCursor ? String(olderCursor) : undefined
  cache(sync, bk, page)
  closeGapsIn(line, page, true)
  tell(sync, bk, 'page')
  return page
}

/** What was said while the page was asked for comes by the line, and would stand there twice. */
function beforeNews({ io }: Sync, bk: string, page: HistEntry[]): HistEntry[] {
  const said = io.base?.().filter(({ cmid, brain }) => cmid && bkOf(brain) === bk) ?? []
  const end = page.findIndex((entry) => said.some(({ cmid }) => cmid === entry.cmid))
  return end < 0 ? page : page.slice(0, end)
}
