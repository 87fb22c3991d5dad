/**
 * Everything about a thread's history except the device's own copy: older pages, gaps, reset epochs and deletions.
 * Shared with the desktop app, so it touches no page, storage or network; requests go through the io record.
 *
 * A host applies a full frame in this order: `frame`, its own merge, `prune`.
 */

import type { HistEntry } from '@/util/hist-entry'
import { table } from '@/util/table'
import {
  adopt,
  clearLine,
  frame,
  hydrateEpochs,
  lasting,
  logout,
  prune,
  reconcile,
  removed,
  trimOlder,
  view,
} from './hist-sync/frames'
import { AUTO_PAGES, fillGap, PAGE_LIMIT, tap, top, up } from './hist-sync/paging'
import {
  AROUND_LIMIT,
  around,
  DEL_RETRIES,
  DEL_RETRY_MS,
  del,
  SEARCH_MAX,
  SEARCH_WINDOW_MS,
  search,
} from './hist-sync/requests'
import { bkOf, cachedRecord, delKey, epochOf, type HistSyncIo, isDeleted, newSync, type Sync } from './hist-sync/state'

export type { SearchHit } from './hist-sync/requests'
export type {
  ChangeReason,
  FrameTicket,
  Gap,
  HistAnswer,
  HistFrame,
  HistQuery,
  HistSyncIo,
} from './hist-sync/state'
export type HistSync = ReturnType<typeof create>

export const ViewHistSync = {
  create,
  bkOf,
  delKey,
  AUTO_PAGES,
  PAGE_LIMIT,
  AROUND_LIMIT,
  SEARCH_WINDOW_MS,
  SEARCH_MAX,
  DEL_RETRY_MS,
  DEL_RETRIES,
}
Object.assign(globalThis, { ViewHistSync })

function create(io: HistSyncIo = {}) {
  const sync = newSync(io)
  const bound =
    <Args extends unknown[], Result>(operation: (sync: Sync, ...args: Args) => Result) =>
    (...args: Args) =>
      operation(sync, ...args)

  return {
    frame: bound(frame),
    prune: bound(prune),
    cachedRecord: bound(cachedRecord),
    adopt: bound(adopt),
    lasting: bound(lasting),
    reconcile: bound(reconcile),
    clearLine: bound(clearLine),
    removed: bound(removed),
    logout: bound(logout),
    hydrateEpochs: bound(hydrateEpochs),
    view: bound(view),
    isDeleted: bound(isDeleted),
    epoch: (thread: string) => epochOf(sync, bkOf(thread)),
    epochs: () => table(sync.epochs),
    older: (bk: string): HistEntry[] => [...(sync.lines.get(bk)?.older.values() ?? [])],
    olderSizes: () => [...sync.lines].map(([bk, { older }]) => [bk, older.size] as const),
    trimOlder: bound(trimOlder),
    gen: () => sync.gen,
    floor: () => sync.floor,

    top: bound(top),
    up: bound(up),
    tap: bound(tap),
    fillGap: bound(fillGap),

    around: bound(around),
    search: bound(search),
    del: bound(del),
  }
}
