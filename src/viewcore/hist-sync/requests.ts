/** What the user asks of the cloud's history: the window around one entry, a search, a deletion. */

import { entriesIn, type HistEntry } from '@/util/hist-entry'
import { asList, isRecord } from '@/util/read'
import type { Speaker } from '@/wire/types'
import { compare, idOf, type Placed, seqOf, sorted, timeOf } from '../chat-list'
import { fillGap } from './paging'
import {
  admitEpoch,
  ask,
  bkOf,
  bury,
  cache,
  closeGapsIn,
  type Gap,
  isDeleted,
  knownOf,
  lineOf,
  type Sync,
  tell,
  tellIfRefused,
} from './state'

export interface SearchHit {
  brain?: string
  seq: number
  ts: number
  r: Speaker
  snippet: string
  /** Where the match lies in the snippet, in UTF-16 units. */
  at: number
  len: number
}

/** Stale: a full frame or another person came between question and answer. */
type Failure = { ok: false; stale?: true; status?: number; reason?: string; retried?: number }

export const AROUND_LIMIT = 20
export const SEARCH_WINDOW_MS = 10_000
export const SEARCH_MAX = 20
export const DEL_RETRY_MS = 1500
export const DEL_RETRIES = 3
const SEARCH_LIMIT = 30

const STALE: Failure = { ok: false, stale: true }

/** Fetches the entries around one, then goes on in the background towards what is already shown. */
export async function around(
  sync: Sync,
  bk: string,
  seq: number,
  ts: number,
): Promise<{ ok: true; found: boolean; entry?: HistEntry } | Failure> {
  const target = { seq, ts }
  if (!seqOf(target)) return { ok: true, found: false }
  const gen = sync.gen
  const answer = await ask(sync.io.page, { brain: bk, around: seq, aroundTs: timeOf(target), limit: AROUND_LIMIT })
  if (gen !== sync.gen) return STALE
  tellIfRefused(sync, answer)
  if (!answer.ok) return failure(answer)

  const { entries, resetEpoch, hasNewer, newerCursor } = answer.result
  const window = sorted(entriesIn(entries))
  const entry = window.find((one) => idOf(one) === idOf(target))
  if (!entry || isDeleted(sync, entry) || !admitEpoch(sync, bk, resetEpoch)) return { ok: true, found: false }
  const after = window.at(-1) ?? entry
  const meets = knownOf(sync, bk).some((known) => compare(known, after) === 0)
  const line = lineOf(sync, bk)
  closeGapsIn(line, window)
  cache(sync, bk, window)
  tell(sync, bk, 'around')
  if (hasNewer && newerCursor && !meets) {
    const gap: Gap = { after, from: 'above', cursor: String(newerCursor), state: 'more' }
    line.gaps.add(gap)
    void fillGap(sync, bk, gap)
  }
  return { ok: true, found: true, entry }
}

/** `before` is the last hit shown. Beyond the rate limit a search waits; it is never refused. */
export async function search(
  sync: Sync,
  bk: string,
  text: string,
  before?: Placed,
): Promise<{ ok: true; hits: SearchHit[]; hasMore: boolean } | Failure> {
  const q = text.trim()
  if (!q) return { ok: true, hits: [], hasMore: false }
  const { gen, person } = sync
  const now = () => sync.io.now?.() ?? Date.now()

  sync.searchAt = sync.searchAt.filter((at) => now() - at < SEARCH_WINDOW_MS)
  const [oldest = 0] = sync.searchAt
  if (sync.searchAt.length >= SEARCH_MAX) await wait(sync, oldest + SEARCH_WINDOW_MS - now())
  // One person's words must not go out in the name of the next.
  if (person !== sync.person) return STALE
  sync.searchAt.push(now())

  const further = before && seqOf(before) ? { beforeSeq: seqOf(before), beforeTs: timeOf(before) } : {}
  const answer = await ask(sync.io.search, { brain: bk, q, limit: SEARCH_LIMIT, ...further })
  if (gen !== sync.gen) return STALE
  if (!answer.ok) return failure(answer)
  const hits = asList(answer.result.hits)
    .filter((hit): hit is SearchHit => isRecord(hit))
    .filter((hit) => !isDeleted(sync, { brain: bk, ...hit }))
  return { ok: true, hits, hasMore: Boolean(answer.result.hasMore) }
}

/** `gone`: it was already deleted elsewhere. While the cloud changes its process, the request is repeated. */
export async function del(sync: Sync, entry: HistEntry): Promise<{ ok: true; gone: boolean } | Failure> {
  if (!seqOf(entry)) return { ok: false, status: 400, reason: 'no_seq' }
  const { person } = sync
  const query = { brain: bkOf(entry.brain), seq: seqOf(entry), ts: timeOf(entry) }

  for (let retried = 0; person === sync.person; retried++) {
    const answer = await ask(sync.io.del, query)
    if (person !== sync.person) break
    if (answer.ok || answer.status === 404) {
      bury(sync, query)
      tell(sync, query.brain, 'deleted')
      return { ok: true, gone: !answer.ok }
    }
    tellIfRefused(sync, answer)
    const handingOver = answer.status === 503 && ['handover', 'draining'].includes(answer.reason)
    if (!handingOver || retried === DEL_RETRIES) return { ...failure(answer), retried }
    await wait(sync, DEL_RETRY_MS)
  }
  return STALE
}

function failure({ status, reason }: { status: number; reason: string }): Failure {
  return { ok: false, status, reason }
}

function wait({ io }: Sync, ms: number): Promise<void> {
  return new Promise((wake) => (io.setTimeout ?? setTimeout)(wake, ms))
}
