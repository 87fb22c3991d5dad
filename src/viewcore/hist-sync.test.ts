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

/** A device that shows the thread, has just been given the cloud's last ten entries, and held `before` until then. */
function connect(size: number, before: HistEntry[] = []) {
  let local = before
  const io = {
    base: () => local,
    page: vi.fn(async (query: HistQuery) => pageOf(size, query)),
    search: vi.fn(async (_query: HistQuery) => ok({ hits: [null, { seq: 1, ts: 1 }, { seq: 2, ts: 2 }] })),
    del: vi.fn(async () => ok()),
    clearBase: vi.fn(),
    onAuth: vi.fn(),
  }
  const sync = ViewHistSync.create(io)
  function fullFrame(last = size) {
    const entries = range(last - 9, last)
    const ticket = sync.frame({ entries, floor: String(last - 9) })
    const known = new Set(local.map(({ seq }) => seq))
    local = sync.prune(ticket, [...local, ...entries.filter(({ seq }) => !known.has(seq))])
    for (const gap of sync.top(A).gaps) if (gap.state === 'due') void sync.fillGap(A, gap)
  }
  fullFrame()
  return { io, sync, fullFrame, shown: () => sync.view(A, local).map(({ seq }) => seq) }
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

test('an entry that comes again stays the same record, with the news in it', async () => {
  const { io, sync } = connect(50)
  const first = range(1, 2)
  sync.adopt(first)
  io.page.mockResolvedValueOnce(ok({ entries: [entry(1), { ...entry(2), text: 'changed' }] }))
  await sync.around(A, 2, 2)
  expect(sync.cachedRecord({ ...entry(1), text: 'changed too' })).toBe(first[0])
  expect(sync.older(A)).toEqual(first)
  expect(first.map(({ text }) => text)).toEqual(['changed too', 'changed'])
})

test('paging goes back one page a run, to the end and no further', async () => {
  const { io, sync, shown } = connect(160)
  await Promise.all([sync.up(A), sync.up(A)])
  expect(shown()[0]).toBe(51)
  for (let run = 0; run < 2; run++) await sync.up(A)
  expect([shown().length, sync.top(A).done, io.page.mock.calls.length]).toEqual([160, true, 2])
})

test.for([
  ['a server error', failed(503), 0],
  ['a refused token', failed(401), 1],
  ['a page from before the last clear', ok({ entries: [entry(1)], resetEpoch: 1 }), 0],
] as const)('%s is never the end of the history, and waits for a tap', async ([, answer, refusals]) => {
  const { io, sync, shown } = connect(50)
  sync.hydrateEpochs({ [A]: 2 })
  io.page.mockResolvedValueOnce(answer).mockResolvedValueOnce(ok({ entries: [entry(40)], resetEpoch: 2 }))
  await sync.up(A)
  await sync.up(A)
  expect(sync.top(A)).toMatchObject({ failed: true, done: false, loading: false })
  expect(io.onAuth).toHaveBeenCalledTimes(refusals)
  await sync.tap(A)
  expect([sync.top(A).failed, shown()[0]]).toEqual([false, 40])
})

test('a refused cursor is dropped, and a page of a later epoch clears the thread first', async () => {
  const { io, sync } = connect(500)
  await sync.up(A)
  io.page.mockResolvedValueOnce(failed(400)).mockResolvedValueOnce(ok({ entries: [entry(7)], resetEpoch: 1 }))
  await sync.up(A)
  expect(io.page.mock.calls.map(([{ cursor }]) => cursor)).toEqual([undefined, '391', undefined])
  expect([sync.older(A), sync.epoch(A), io.clearBase.mock.calls]).toEqual([[entry(7)], 1, [[A]]])
})

test('once its cache was thrown away, a thread pages on from what it has left', async () => {
  const { sync, shown } = connect(500)
  for (let run = 0; run < 2; run++) await sync.up(A)
  sync.clearLine(A, 0)
  await sync.up(A)
  expect(shown()).toHaveLength(110)
})

test('a frame that reaches what the device had leaves no gap, and paging goes on above all of it', async () => {
  const { io, sync, fullFrame, shown } = connect(300, range(201, 295))
  fullFrame(305)
  await quiet()
  expect([io.page.mock.calls.length, sync.top(A).gaps, shown().length]).toEqual([0, [], 105])
  await sync.up(A)
  expect(shown()).toEqual(range(151, 305).map(({ seq }) => seq))
})

test('a long gap is filled five pages at a time, and a later frame neither forgets it nor begins anew', async () => {
  const { io, sync, fullFrame, shown } = connect(800, range(1, 5))
  await expect.poll(() => sync.top(A).gaps).toMatchObject([{ after: { seq: 5 }, state: 'more' }])
  expect(shown()).toHaveLength(515)
  fullFrame(805)
  await quiet()
  expect(io.page).toHaveBeenCalledTimes(5)
  await Promise.all(sync.top(A).gaps.map((gap) => sync.fillGap(A, gap)))
  expect([sync.top(A).gaps, shown().length]).toEqual([[], 805])
})

test('a second absence leaves a second gap; what stands above one is not stored', async () => {
  const { io, sync, fullFrame, shown } = connect(900, range(1, 5))
  await expect.poll(() => io.page).toHaveBeenCalledTimes(5)
  io.page.mockResolvedValueOnce(failed(503))
  await quiet()
  fullFrame(1000)
  await expect.poll(() => sync.top(A).gaps.map(({ state }) => state)).toEqual(['more', 'retry'])
  expect(sync.lasting(range(991, 1000))).toEqual(range(991, 1000))
  // The next connection tries again where it failed.
  fullFrame(1001)
  await expect.poll(() => sync.top(A).gaps).toMatchObject([{ after: { seq: 5 } }])
  expect(shown()).toHaveLength(5 + 611)
  expect(sync.lasting(range(991, 1001))).toHaveLength(611)
})

test('of a thread that nobody has open, only a few entries are asked for, once', async () => {
  const page = vi.fn(async (query: HistQuery) =>
    pageOf(query.brain === 'agent:quiet' ? 1 : 50, { ...query, floor: undefined }),
  )
  let local = [entry(1, 'agent:quiet'), entry(2, 'agent:busy')]
  const sync = ViewHistSync.create({ page, base: () => local })
  const reconnect = () => {
    const ticket = sync.frame({ entries: [entry(90)], floor: '90' })
    local = [...sync.prune(ticket, local), entry(90)]
  }
  reconnect()
  await expect.poll(() => sync.top('agent:busy').gaps).toMatchObject([{ state: 'due', cursor: '41' }])
  expect(sync.top('agent:quiet').gaps).toEqual([])
  reconnect()
  await quiet()
  expect(page.mock.calls.map(([{ limit }]) => limit)).toEqual([10, 10])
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
  expect(await sync.around(A, 20, 21)).toEqual({ ok: true, found: false })
  expect(await sync.around(A, 20, 20)).toMatchObject({ found: true })
  await quiet()
  expect(sync.top(A).gaps).toMatchObject([{ after: { seq: 529 }, state: 'more' }])

  const tap = () => Promise.all(sync.top(A).gaps.map((gap) => sync.fillGap(A, gap)))
  io.page.mockResolvedValueOnce(failed(503))
  await tap()
  expect(sync.top(A).gaps).toMatchObject([{ state: 'retry' }])
  await tap()
  expect([sync.top(A).gaps, shown().length]).toEqual([[], 691])
})

test('a jump into a gap makes two of it', async () => {
  const { sync, shown } = connect(2000, range(1, 5))
  await expect.poll(() => sync.top(A).gaps).toMatchObject([{ state: 'more' }])
  await sync.around(A, 500, 500)
  await expect.poll(() => sync.top(A).gaps).toMatchObject([{ after: { seq: 5 } }, { after: { seq: 1009 } }])
  await expect.poll(() => sync.top(A).gaps[1]?.state).toBe('more')
  while (sync.top(A).gaps.length > 0) await Promise.all(sync.top(A).gaps.map((gap) => sync.fillGap(A, gap)))
  expect(shown()).toHaveLength(2000)
})

test('a jump to the edge of a gap moves the gap, and one over it closes it', async () => {
  const { io, sync, shown } = connect(900, range(1, 100))
  await expect.poll(() => sync.top(A).gaps).toMatchObject([{ after: { seq: 100 }, state: 'more' }])
  io.page.mockResolvedValueOnce(pageOf(900, { brain: A, around: 105, limit: 20 })).mockResolvedValueOnce(failed(503))
  await sync.around(A, 105, 105)
  await quiet()
  expect(sync.top(A).gaps).toMatchObject([{ after: { seq: 114 } }])
  while (sync.top(A).gaps.length > 0) await Promise.all(sync.top(A).gaps.map((gap) => sync.fillGap(A, gap)))
  expect(shown()).toHaveLength(900)
})

test('above a far jump, paging goes on from the jump and not from the newest', async () => {
  const { sync, shown } = connect(5000)
  await sync.around(A, 100, 100)
  await quiet()
  await sync.up(A)
  expect(shown()[0]).toBe(40)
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
