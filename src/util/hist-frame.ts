/** Applies history frames to the device's own list, and keeps that list and the older caches within their bounds. */

import { seqOf } from '@/viewcore/chat-list'
import { type FrameTicket, type HistFrame, type HistSync, ViewHistSync } from '@/viewcore/hist-sync'
import type { RemovedEntry } from '@/wire/types'
import type { HistEntry } from './hist-entry'
import { type HistKey, type HistSweep, histOrder, type MergeResult, mergeHistory } from './hist-merge'
import { withoutCut } from './hist-stored'
import { deletedUnnumbered } from './lost-lines'

/** Whether someone is reading back in this thread, so that its older entries must stay. */
type Viewing = (bk: string) => boolean

interface FrameOptions {
  /** Read late: clearing a thread replaces the list. */
  hist(): HistEntry[]
  key: HistKey
  sweep?: HistSweep
  viewing?: Viewing
}

interface AppliedFrame extends MergeResult {
  /** The list to keep from now on. */
  hist: HistEntry[]
  tok: FrameTicket | undefined
  /** Unnumbered entries that a full frame showed never to have happened. */
  dropped: HistEntry[]
}

/** All threads together: what local storage can hold. */
export const HIST_KEEP = 600
/** In memory, of one thread and of all. What is beyond can be fetched again from the cloud. */
export const OLDER_KEEP = 1000
export const OLDER_KEEP_ALL = 4000

export const createHistSync = ViewHistSync.create

export function applyHistFrame(sync: HistSync, frame: HistFrame, options: FrameOptions): AppliedFrame {
  const { key, sweep, viewing } = options
  const tok = sync.frame(frame)
  const cleared = tok ? tok.changed.size : sync.reconcile(frame).length

  let hist = options.hist()
  const entries = (frame.entries ?? []).filter((entry) => !sync.isDeleted(entry)).map(sync.cachedRecord)
  const merge = mergeHistory(hist, entries, key, sweep)
  let changed = merge.changed || cleared > 0
  let dropped: HistEntry[] = []

  // An empty frame has no power to prune.
  const prunes = tok && !tok.empty
  if (prunes) {
    const whole = withoutCut(hist)
    changed ||= whole !== hist
    hist = whole
    // A copy that a numbered entry claimed is pending no more. One that is left over beside it would stand twice.
    const unnumbered = new Set(entries.filter((entry) => !seqOf(entry)).map(key))
    const keep = sync.prune(tok, hist, undefined, (entry) => unnumbered.has(key(entry)))
    if (keep.length < hist.length) {
      dropped = hist.filter((entry) => !seqOf(entry) && !keep.includes(entry))
      hist = keep
      changed = true
    }
  }
  if (changed || merge.ridFilled) hist = capHist(hist.sort(histOrder), sync, viewing)
  if (prunes) capOlder(sync, viewing)
  return { ...merge, changed, hist, tok, dropped }
}

/** The list without what a `history_removed` frame names, and how many went. `skewMs`: how far its clock is ahead. */
export function applyRemoved(
  sync: HistSync,
  frame: { removed?: Partial<RemovedEntry>[] },
  hist: readonly HistEntry[],
  skewMs = 0,
) {
  // Each connection repeats all marks. One that has met its entry already speaks of no other.
  const news = (frame.removed ?? []).filter((mark) => !sync.isDeleted(mark))
  const unnumbered = deletedUnnumbered(hist, news, skewMs)
  sync.removed(frame)
  const keep = hist.filter((entry) => !sync.isDeleted(entry) && !unnumbered.includes(entry))
  return { hist: keep, n: hist.length - keep.length }
}

/** Cuts the oldest entries; the numbered ones among them live on in the older caches. */
export function capHist(hist: HistEntry[], sync: HistSync, viewing?: Viewing): HistEntry[] {
  if (hist.length <= HIST_KEEP) return hist
  const cut = hist.slice(0, -HIST_KEEP)
  sync.adopt(cut)
  capOlder(sync, viewing)
  return hist.slice(-HIST_KEEP)
}

export function lineView(sync: HistSync, hist: readonly HistEntry[], thread: string): HistEntry[] {
  return sync.view(thread, hist)
}

/** Cuts each cache to half of what it may hold, so that it need not be done again for the next entry. */
function capOlder(sync: HistSync, viewing?: Viewing): void {
  const sizes = sync.olderSizes()
  const total = sizes.reduce((sum, [, size]) => sum + size, 0)
  const share = total > OLDER_KEEP_ALL ? Math.min(OLDER_KEEP, OLDER_KEEP_ALL / sizes.length) : OLDER_KEEP
  for (const [bk, size] of sizes) if (size > share && !viewing?.(bk)) sync.trimOlder(bk, Math.ceil(share / 2))
}
