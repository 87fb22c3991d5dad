/**
 * Older history, page by page: "up" when the reader reached the top, "gap" for the stretch between a full frame and
 * what the device had before it. A run asks for a few pages by itself and then waits for a tap.
 */

import { attemptAsync } from '@/util/attempt'
import { entriesIn, type HistEntry } from '@/util/hist-entry'
import { sleep } from '@/util/wait'
import { compare, idOf, seqOf, timeOf } from '../chat-list'
import { view } from './frames'
import { admitEpoch, ask, cache, type LineState, lineOf, type Sync, tell, tellIfRefused } from './state'

export interface PagingOptions {
  /** The host's own entries: a run goes on until it has something older than these. */
  base?(): readonly HistEntry[]
  /** Whether the reader still wants older pages. */
  stillAtTop?(): boolean
}

interface PageRun {
  bk: string
  line: LineState
  stillWanted(): boolean
  /** Whether this page is the one the run was after. */
  satisfiedBy(page: HistEntry[]): boolean
}

export const AUTO_PAGES = 5
export const PAGE_LIMIT = 100
/** How often a run asks again after a full frame overtook its request. */
const STALE_RETRIES = 3
/** After a long absence every thread has a gap; they take turns, so that the line stays free for what is typed. */
const GAP_RUNS_AT_ONCE = 3

/** The paging state of a thread, for the rows of the log. */
export function top(sync: Sync, bk: string) {
  const { loading, done, err, needTap, gap, gapKnown, gapAnchor, jumpGaps } = lineOf(sync, bk)
  return { loading, done, err, needTap, gap: gap || !!gapKnown, gapFetching: gap, gapAnchor, jumpGaps: [...jumpGaps] }
}

export async function up(sync: Sync, bk: string, options: PagingOptions = {}): Promise<void> {
  const line = lineOf(sync, bk)
  if (!line.done && !line.needTap && !line.err) await start(sync, bk, line.gapKnown ? 'gap' : 'up', options)
}

/** The user asks for more, or tries again. */
export function tap(sync: Sync, bk: string, options?: PagingOptions): Promise<void> {
  Object.assign(lineOf(sync, bk), { needTap: false, err: '' })
  return up(sync, bk, options)
}

/** Completes once no run is active on any thread. */
export async function settled(sync: Sync): Promise<void> {
  const active = [...sync.lines.values()].flatMap(({ run }) => run?.completion ?? [])
  if (active.length === 0) return
  await Promise.all(active)
  await settled(sync)
}

export function fillGap(sync: Sync, bk: string, anchor: string): void {
  const line = lineOf(sync, bk)
  line.gapAnchor = anchor
  // While an earlier gap is open, the run has to reach down to that one.
  line.gapKnown ??= new Set(line.older.keys())
  void start(sync, bk, 'gap', {})
}

/** One run per thread: the same mode joins it, the other waits for it. */
function start(sync: Sync, bk: string, mode: 'up' | 'gap', options: PagingOptions): Promise<void> {
  const line = lineOf(sync, bk)
  if (line.run?.mode === mode) return line.run.completion
  if (line.run) {
    return line.run.completion.then(() => (sync.lines.get(bk) === line ? start(sync, bk, mode, options) : undefined))
  }

  const run = () => (mode === 'gap' ? closeGap(sync, bk, line) : pageUp(sync, bk, line, options))
  const completion = attemptAsync('hist-sync', run).then(() => {
    Object.assign(line, { run: undefined, loading: false, gap: false })
    tell(sync, bk, 'end')
  })
  line.run = { mode, completion }
  tell(sync, bk, 'start')
  return completion
}

async function pageUp(sync: Sync, bk: string, line: LineState, options: PagingOptions): Promise<void> {
  Object.assign(line, { loading: true, err: '', needTap: false })
  const [oldest] = view(sync, bk, options.base?.() ?? [])
  if (oldest && line.jumpGaps.size > 0 && (await pageAboveJump(sync, bk, line, oldest))) return
  const progressed = await takePages(sync, {
    bk,
    line,
    stillWanted: options.stillAtTop ?? (() => true),
    satisfiedBy: (page) => !oldest || page.some((entry) => compare(entry, oldest) < 0),
  })
  if (!progressed && !line.done && !line.err) line.needTap = true
}

/**
 * The cursor walks down from the newest entries, and may be thousands away from where a jump took the reader. So the
 * window around the oldest entry is asked first. False when that settled nothing, and the cursor has to go on.
 */
async function pageAboveJump(sync: Sync, bk: string, line: LineState, oldest: HistEntry): Promise<boolean> {
  const answer = await ask(sync.io.page, {
    brain: bk,
    around: seqOf(oldest),
    aroundTs: timeOf(oldest),
    limit: PAGE_LIMIT,
  })
  if (sync.lines.get(bk) !== line) return true
  const older = entriesIn(answer.result.entries).filter((entry) => compare(entry, oldest) < 0)
  if (older.length === 0 || !admitEpoch(sync, bk, answer.result.resetEpoch)) return false
  cache(sync, bk, older)
  tell(sync, bk, 'page')
  return true
}

async function closeGap(sync: Sync, bk: string, line: LineState): Promise<void> {
  line.gap = true
  // A full frame found the gap, and is to be shown before anything more is asked for.
  await sleep(0)
  const connected = await inTurn(sync, () =>
    takePages(sync, {
      bk,
      line,
      stillWanted: () => true,
      satisfiedBy: (page) => page.some((entry) => line.gapKnown?.has(idOf(entry))),
    }),
  )
  if (!connected) {
    if (!line.err) line.needTap = !line.done
    return
  }
  // Paging goes on where the reader had stopped before the frame.
  if (line.prev?.cursor || line.prev?.done) Object.assign(line, line.prev)
  Object.assign(line, { gapKnown: undefined, prev: undefined })
}

/** True when the run found what it was after. A run whose thread is cleared under it just ends. */
async function takePages(sync: Sync, run: PageRun): Promise<boolean> {
  const { bk, line } = run
  const cleared = () => sync.lines.get(bk) !== line
  let stale = 0
  for (let pages = 0; pages < AUTO_PAGES && !cleared(); ) {
    const gen = sync.gen
    const floor = line.ignoreFloor ? undefined : sync.floor
    const answer = await ask(sync.io.page, { brain: bk, limit: PAGE_LIMIT, floor, cursor: line.cursor })
    if (cleared()) break
    if (gen !== sync.gen) {
      if (stale++ < STALE_RETRIES && run.stillWanted()) continue
      break
    }
    pages++
    if (answer.status === 400 && line.cursor) {
      line.cursor = undefined
      continue
    }
    const page = answer.ok ? applyPage(sync, bk, answer.result) : undefined
    if (!page) {
      line.err = answer.status === 401 ? 'auth' : 'retry'
      tellIfRefused(sync, answer)
      break
    }
    tell(sync, bk, 'page')
    if (line.done || run.satisfiedBy(page)) return true
  }
  return false
}

/** The page's entries, or nothing when it is refused. */
function applyPage(sync: Sync, bk: string, result: Record<string, unknown>): HistEntry[] | undefined {
  if (!admitEpoch(sync, bk, result.resetEpoch)) return undefined
  const page = entriesIn(result.entries)
  const line = lineOf(sync, bk)
  cache(sync, bk, page)
  if (result.olderCursor) line.cursor = String(result.olderCursor)
  if (!result.hasMore || page.length === 0) line.done = true
  for (const gap of line.jumpGaps) if (page.some((entry) => compare(entry, gap.after) <= 0)) line.jumpGaps.delete(gap)
  return page
}

async function inTurn<Result>({ gapRuns }: Sync, work: () => Promise<Result>): Promise<Result> {
  if (gapRuns.active < GAP_RUNS_AT_ONCE) gapRuns.active++
  else await new Promise<void>((go) => gapRuns.waiting.push(go))
  try {
    return await work()
  } finally {
    const next = gapRuns.waiting.shift()
    if (next) next()
    else gapRuns.active--
  }
}
