import { expect, test } from 'vitest'
import type { HistFrame } from '@/viewcore/hist-sync'
import type { HistEntry } from './hist-entry'
import { entriesIn } from './hist-entry'
import {
  applyHistFrame,
  applyRemoved,
  createHistSync,
  HIST_KEEP,
  lineView,
  OLDER_KEEP,
  OLDER_KEEP_ALL,
} from './hist-frame'
import { histKey } from './hist-key'

const entry = (seq: number, brain = 'assistant'): HistEntry => ({ r: 'cc', seq, ts: seq, text: `${seq}`, brain })
const range = (count: number, first = 1) => Array.from({ length: count }, (_, at) => entry(first + at))

function device(start: HistEntry[] = []) {
  const it = { hist: start, reading: false, apply, texts }
  const sync = createHistSync({
    page: () => new Promise(() => {}),
    clearBase(bk) {
      it.hist = it.hist.filter(({ brain }) => brain !== bk)
    },
  })
  function apply(frame: HistFrame) {
    const applied = applyHistFrame(sync, frame, { hist: () => it.hist, key: histKey, viewing: () => it.reading })
    it.hist = applied.hist
    return applied
  }
  function texts(thread = 'assistant') {
    return lineView(sync, it.hist, thread).map(({ text }) => text)
  }
  return Object.assign(it, { sync })
}

test('a full frame keeps what is numbered and what the user typed, and drops a reply that never happened', () => {
  const orphan: HistEntry = { r: 'cc', text: 'orphan', pend: 1, ts: 1 }
  const phone = device([entry(1), orphan, { r: 'me', text: 'typed', pend: 1, ts: 2 }])
  expect(phone.apply({ entries: [] }).changed).toBe(false)

  expect(phone.apply({ entries: entriesIn([null, entry(9)]) }).dropped).toEqual([orphan])
  expect(phone.texts()).toEqual(['1', '9', 'typed'])
  expect(phone.sync.older('assistant')).toEqual([entry(1)])
})

test('a live copy that came after its own history does not stay for good; one of an unnumbered entry does', () => {
  const live = (text: string): HistEntry => ({ r: 'cc', text, pend: 1, ts: 5 })
  const phone = device([entry(1), live('1'), live('old')])
  phone.apply({ entries: [{ r: 'cc', text: 'old', ts: 2 }, entry(1)] })
  expect(phone.texts()).toEqual(['1', 'old'])
})

test.for<[string, HistFrame, string[], string[]]>([
  ['a table with a higher epoch', { resetEpochs: { assistant: 4, 'agent:x': 1 } }, [], ['2']],
  ['a table that lacks a known thread', { resetEpochs: { assistant: 3 } }, ['1'], []],
  ['a lower epoch without a table', { resetEpoch: 2 }, ['1'], ['2']],
  ['a higher epoch in an incremental frame', { reconcile: true, brain: 'agent:x', resetEpoch: 2 }, ['1'], []],
])('%s', ([, frame, assistant, agent]) => {
  const phone = device([entry(1), entry(2, 'agent:x')])
  phone.sync.hydrateEpochs({ master: 3, 'agent:x': 1 })
  phone.apply(frame)
  expect([phone.texts(), phone.texts('agent:x')]).toEqual([assistant, agent])
})

test('a deleted entry does not come back with a later frame', () => {
  const phone = device(range(2))
  const left = applyRemoved(
    phone.sync,
    { removed: entriesIn([null, { seq: 0 }, { brain: 'master', seq: 1, ts: 1 }]) },
    phone.hist,
  )
  phone.hist = left.hist
  phone.apply({ entries: range(2) })
  expect([left.n, phone.hist]).toEqual([1, [entry(2)]])
})

test('what was stored in part is whole again after a full frame, or is left to be paged in', () => {
  const cut = (seq: number): HistEntry => ({ ...entry(seq), text: 'half', cut: 1 })
  const phone = device([entry(1), cut(2), entry(3), cut(4), { ...cut(5), rid: 'a' }])
  phone.apply({ entries: [entry(4), { ...entry(5), rid: 'a' }] })
  expect(phone.texts()).toEqual(['3', '4', '5'])
  phone.apply({ entries: [entry(5)] })
  expect(phone.texts()).toEqual(['3', '4', '5'])
})

test('a deletion mark that comes again takes no other line along', () => {
  const removed = [{ brain: 'assistant', seq: 1, ts: 1 }]
  const phone = device([entry(1)])
  phone.hist = applyRemoved(phone.sync, { removed }, phone.hist).hist
  phone.hist.push({ r: 'me', text: 'just sent', ts: 1, acked: 2, pend: 1 })
  expect(applyRemoved(phone.sync, { removed }, phone.hist).n).toBe(0)
})

test('what the cap cuts stays in the thread, up to a bound that yields only to a reader', () => {
  const phone = device()
  const full = HIST_KEEP + OLDER_KEEP
  phone.apply({ reconcile: true, entries: range(full) })
  expect([phone.hist.length, phone.texts().length]).toEqual([HIST_KEEP, full])

  phone.reading = true
  phone.apply({ reconcile: true, entries: [entry(full + 1)] })
  expect(phone.texts().length).toBe(full + 1)
  phone.reading = false
  phone.apply({ reconcile: true, entries: [entry(full + 2)] })
  expect(phone.texts().length).toBe(HIST_KEEP + OLDER_KEEP / 2)
})

test('all threads together have a bound too, and each keeps its newest', () => {
  const phone = device()
  const threads = Array.from({ length: 20 }, (_, at) => `agent:${at}`)
  for (let round = 0; round < 30; round++) {
    const first = 1 + round * 300
    phone.apply({ reconcile: true, entries: range(300, first).map((one, at) => ({ ...one, brain: threads[at % 20] })) })
  }
  const shown = threads.map((thread) => phone.texts(thread))
  expect(shown.flat().length).toBeLessThanOrEqual(HIST_KEEP + OLDER_KEEP_ALL)
  const newest = Array.from({ length: 100 }, (_, at) => String(8982 - 20 * at)).reverse()
  expect(shown.map((texts) => texts.length >= 100)).not.toContain(false)
  expect(shown[1]?.slice(-100)).toEqual(newest)
})
