import { afterEach, expect, test, vi } from 'vitest'
import type { HistEntry } from '@/util/hist-entry'
import { sleep } from '@/util/wait'
import { type HistAnswer, type HistQuery, ViewHistSync } from './hist-sync'

const A = 'assistant'
const entry = (seq: number, brain = A): HistEntry => ({ r: 'cc', seq, ts: seq, text: `${seq}`, brain })
const range = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, at) => entry(first + at))
const ok = (result: object = {}): HistAnswer => ({ ok: true, status: 200, result })
const failed = (status: number, reason?: string): HistAnswer => ({ ok: false, status, reason })
const quiet = () => sleep(0)

/** A cloud whose thread holds the entries 1 to `size`. */
function pageOf(size: number, query: HistQuery): HistAnswer {
  const limit = Number(query.limit)
  if (query.around || query.after) {
    const first = query.after ? Number(query.after) + 1 : Math.max(1, Number(query.around) - limit / 2)
    const last = Math.min(size, first + limit - 1)
    return ok({ entries: range(first, last), hasNewer: last < size, newerCursor: String(last) })
  }
  const below = Number(query.cursor ?? query.floor ?? size + 1)
  const first = Math.max(1, below - limit)
  return ok({ entries: range(first, below - 1), olderCursor: String(first), hasMore: first > 1 })
}

/** A device that has just been given the cloud's last ten entries, and held `before` until then. */
function connect(size: number, before: HistEntry[] = []) {
  const io = {
    page: vi.fn(async (query: HistQuery) => pageOf(size, query)),
    search: vi.fn(async (_query: HistQuery) => ok({ hits: [null, { seq: 1, ts: 1 }, { seq: 2, ts: 2 }] })),
    del: vi.fn(async () => ok()),
    clearBase: vi.fn(),
    onAuth: vi.fn(),
  }
  const sync = ViewHistSync.create(io)
  const local = range(size - 9, size)
  const fullFrame = () => sync.frame({ entries: local, floor: String(size - 9) })
  sync.prune(fullFrame(), before)
  return { io, sync, fullFrame, base: () => local, shown: () => sync.view(A, local).map(({ seq }) => seq) }
}

afterEach(() => void vi.useRealTimers())

test('one dispatch counts a full frame once', async () => {
  const { sync, fullFrame } = connect(10)
  fullFrame()
  expect(sync.gen()).toBe(1)
  await quiet()
  fullFrame()
  expect(sync.gen()).toBe(2)
})

test('the view prefers the copy of the host, and shows unnumbered twins both', () => {
  const { sync } = connect(10)
  const twin: HistEntry = { r: 'me', text: 'old', ts: 1 }
  const own = [{ ...entry(1), delivered: 1 }, twin, { ...twin }, entry(3, 'agent:x'), { ...entry(4), text: ' ' }]
  sync.adopt(range(1, 2))
  expect(sync.view(A, own)).toEqual([twin, twin, own[0], entry(2)])
})

test('what a page brought of a running turn does not stand again as a pending copy', () => {
  const { sync } = connect(10)
  const line: HistEntry = { r: 'me', text: 'hi', cmid: 'a' }
  const reply: HistEntry = { r: 'cc', text: 'hello' }
  const paged = [reply, line, reply].map((one, at) => ({ ...one, seq: at + 1 }))
  const pending = [line, reply, { ...line, cmid: 'b' }, reply].map((one): HistEntry => ({ ...one, pend: 1 }))
  sync.adopt(paged)
  expect(sync.view(A, pending)).toEqual([...paged, ...pending.slice(2)])
})

test('a page that comes again replaces only the entries that changed', () => {
  const { sync } = connect(10)
  const first = range(1, 2)
  sync.adopt(first)
  sync.adopt([entry(1), { ...entry(2), text: 'changed' }])
  expect(sync.older(A).map((one) => first.includes(one))).toEqual([true, false])
})

test('paging goes back one page a run, to the end and no further', async () => {
  const { io, sync, base, shown } = connect(160)
  await Promise.all([sync.up(A, { base }), sync.up(A, { base })])
  expect(shown()[0]).toBe(51)
  for (let run = 0; run < 2; run++) await sync.up(A, { base })
  expect([shown().length, sync.top(A).done, io.page.mock.calls.length]).toEqual([160, true, 2])
})

test.for([
  ['a server error', failed(503), 'retry'],
  ['a refused token', failed(401), 'auth'],
  ['a page from before the last clear', ok({ entries: [entry(1)], resetEpoch: 1 }), 'retry'],
] as const)('%s is never the end of the history, and waits for a tap', async ([, answer, err]) => {
  const { io, sync, shown } = connect(50)
  sync.hydrateEpochs({ [A]: 2 })
  io.page.mockResolvedValueOnce(answer).mockResolvedValueOnce(ok({ entries: [entry(40)], resetEpoch: 2 }))
  await sync.up(A)
  await sync.up(A)
  expect(sync.top(A)).toMatchObject({ err, done: false, loading: false })
  expect(io.onAuth).toHaveBeenCalledTimes(err === 'auth' ? 1 : 0)
  await sync.tap(A)
  expect([sync.top(A).err, shown()[0]]).toEqual(['', 40])
})

test('a refused cursor is dropped, and a page of a later epoch clears the thread first', async () => {
  const { io, sync } = connect(500)
  await sync.up(A)
  io.page.mockResolvedValueOnce(failed(400)).mockResolvedValueOnce(ok({ entries: [entry(7)], resetEpoch: 1 }))
  await sync.up(A)
  expect(io.page.mock.calls.map(([{ cursor }]) => cursor)).toEqual([undefined, '391', undefined])
  expect([sync.older(A), sync.epoch(A), io.clearBase.mock.calls]).toEqual([[entry(7)], 1, [[A]]])
})

test.for([true, false])('a page that a full frame overtook is dropped; still at the top: %s', async (stillThere) => {
  const { io, sync, fullFrame } = connect(50)
  await quiet()
  io.page.mockResolvedValueOnce(ok({ entries: [entry(999)] }))
  const run = sync.up(A, { stillAtTop: () => stillThere })
  fullFrame()
  await run
  expect([sync.older(A).length, sync.top(A).needTap]).toEqual(stillThere ? [40, false] : [0, true])
})

test('once its cache was thrown away, a thread pages from the newest and leaves no hole above the floor', async () => {
  const { io, sync } = connect(50)
  sync.clearLine(A, 0)
  await sync.up(A)
  expect(io.page.mock.lastCall?.[0].floor).toBeUndefined()
})

test('a long gap is filled five pages at a time until it meets what the device had', async () => {
  const { sync, shown } = connect(700, range(1, 5))
  await sync.settled()
  expect(sync.top(A)).toMatchObject({ gap: true, gapFetching: false, needTap: true, gapAnchor: 's691.691' })
  await sync.tap(A)
  expect([sync.top(A).gap, shown().length]).toEqual([false, 700])
})

test('the gaps of many threads take turns', async () => {
  const answers: (() => void)[] = []
  const sync = ViewHistSync.create({ page: () => new Promise((give) => answers.push(() => give(ok()))) })
  const threads = [1, 2, 3, 4, 5].map((seq) => entry(seq, `agent:${seq}`))
  sync.prune(sync.frame({ entries: [entry(9)] }), threads)
  for (const asked of [3, 4, 5]) {
    await quiet()
    expect(answers).toHaveLength(asked)
    answers[asked - 3]?.()
  }
})

test('a jump leaves a gap until its newer pages have met what is shown', async () => {
  const { io, sync, shown } = connect(700)
  const options = { known: (stamp: string) => stamp === 's691.691' }
  expect(await sync.around(A, 20, 21)).toEqual({ ok: true, found: false })
  expect(await sync.around(A, 20, 20, options)).toMatchObject({ found: true })
  await quiet()
  expect(sync.top(A).jumpGaps).toMatchObject([{ after: { seq: 529 }, state: 'more' }])

  const tap = () => Promise.all(sync.top(A).jumpGaps.map((gap) => sync.fillJumpGap(A, gap, options)))
  io.page.mockResolvedValueOnce(failed(503))
  await tap()
  expect(sync.top(A).jumpGaps).toMatchObject([{ state: 'retry' }])
  await tap()
  expect([sync.top(A).jumpGaps, shown().length]).toEqual([[], 691])
})

test('above a far jump, paging goes on from the jump and not from the newest', async () => {
  const { sync, base, shown } = connect(5000)
  await sync.around(A, 100, 100)
  await quiet()
  await sync.up(A, { base })
  expect([shown()[0], sync.top(A).needTap]).toEqual([40, false])
})

test('the 21st search in ten seconds waits, and deleted hits are left out', async () => {
  vi.useFakeTimers()
  const { io, sync } = connect(10)
  sync.removed({ removed: [{ seq: 1, ts: 1 }] })
  await sync.search(A, '  ')
  const searches = Array.from({ length: 21 }, () => sync.search(A, 'x'))
  await vi.advanceTimersByTimeAsync(9999)
  expect(io.search).toHaveBeenCalledTimes(20)
  await vi.advanceTimersByTimeAsync(1)
  expect(await searches.at(-1)).toEqual({ ok: true, hits: [{ seq: 2, ts: 2 }], hasMore: false })
})

const HANDOVER = failed(503, 'handover')

test.for([
  ['one that is gone already', [failed(404)], { ok: true, gone: true }],
  ['three hand-overs', [HANDOVER, HANDOVER, HANDOVER, ok()], { ok: true, gone: false }],
  ['four hand-overs', [HANDOVER, HANDOVER, HANDOVER, HANDOVER], { ok: false, retried: 3 }],
  ['any other failure', [failed(503)], { ok: false, retried: 0 }],
] as const)('deleting: %s', async ([, answers, outcome]) => {
  vi.useFakeTimers()
  const { io, sync } = connect(10)
  for (const answer of answers) io.del.mockResolvedValueOnce(answer)
  const deleting = sync.del(entry(1))
  await vi.runAllTimersAsync()
  expect(await deleting).toMatchObject(outcome)
  expect([sync.isDeleted(entry(1)), io.del.mock.calls.length]).toEqual([outcome.ok, answers.length])
})

test.for([0, 1, 2, 3, 5, 8, 13])('after a logout %i steps in, nothing more is asked or kept', async (steps) => {
  vi.useFakeTimers()
  const { io, sync } = connect(900, range(1, 2))
  io.del.mockResolvedValueOnce(HANDOVER)
  const work = [sync.del(entry(1)), sync.around(A, 20, 20), sync.up('agent:x')]
  for (let step = 0; step < steps; step++) await null
  sync.logout()
  const asked = () => io.page.mock.calls.length + io.del.mock.calls.length
  const before = asked()
  await vi.runAllTimersAsync()
  await Promise.all(work)
  expect([asked(), sync.older(A), sync.older('agent:x'), sync.isDeleted(entry(1))]).toEqual([before, [], [], false])
})
