import { expect, test } from 'vitest'
import type { HistEntry } from './hist-entry'
import { entriesIn } from './hist-entry'
import { deletedUnnumbered, lostLines } from './lost-lines'

const MINUTE_MS = 60_000
const NOW = 1000 * MINUTE_MS
const LONG = 'x'.repeat(9000)
const reply = { r: 'cc', text: 'yes', ts: NOW - MINUTE_MS }

test.each<[string, Partial<HistEntry>, unknown[], boolean]>([
  ['missing from the history', {}, [reply], true],
  ['whose words stand only in another thread', {}, [{ ...reply, r: 'me', brain: 'agent:a' }], true],
  ['whose words stand in its thread, which is named', {}, [{ ...reply, r: 'me', brain: 'assistant' }], false],
  ['that the cloud cut short', { text: LONG }, [{ ...reply, r: 'me', text: LONG.slice(0, 8000) }], false],
  ['sent on this connection', { ts: NOW }, [reply], false],
  ['from before what the history covers', { ts: NOW - 12 * MINUTE_MS }, [reply], false],
  ['facing an empty history', {}, [], false],
  ['facing a history without times', {}, [{ r: 'cc' }], false],
  ['that waits in the outbox', { wait: 1 }, [reply], false],
  ['that the cloud has numbered', { seq: 4 }, [reply], false],
  ['that is a file', { kind: 'file', url: 'https://a/uploads/1' }, [reply], true],
  [
    'that is a file, stored under another host',
    { kind: 'image', url: 'https://a/uploads/1' },
    [reply, { ...reply, r: 'me', kind: 'image', url: '/uploads/1' }],
    false,
  ],
])('a line %s', (_, particulars, entries, lost) => {
  const line: HistEntry = {
    r: 'me',
    kind: 'text',
    text: 'yes',
    brain: 'assistant',
    ts: NOW - 1,
    pend: 1,
    ...particulars,
  }
  expect(lostLines([line], { entries: entriesIn(entries), readyAt: NOW, skewMs: 0 })).toEqual(lost ? [line] : [])
})

test('a cloud whose clock runs an hour ahead does not hide a lost line', () => {
  const line: HistEntry = { r: 'me', kind: 'text', text: 'hello', ts: NOW - 1, pend: 1 }
  const skewMs = 60 * MINUTE_MS
  expect(
    lostLines([line], { entries: entriesIn([{ ...reply, ts: reply.ts + skewMs }]), readyAt: NOW, skewMs }),
  ).toEqual([line])
})

const SKEW_MS = 3_600_000
const TAKEN = NOW + SKEW_MS

test.each<[string, Partial<HistEntry>, object, boolean]>([
  ['when the cloud took it', {}, { ts: TAKEN }, true],
  ['when the cloud took it in its thread', {}, { ts: TAKEN, brain: 'assistant' }, true],
  ['when the cloud took another in another thread', {}, { ts: TAKEN, brain: 'agent:a' }, false],
  ['long before it was written', {}, { ts: TAKEN - MINUTE_MS }, false],
  ['after we had heard of it', {}, { ts: TAKEN + MINUTE_MS }, false],
  ['for an entry that we have', {}, { seq: 7, ts: TAKEN }, false],
  ['before the cloud had taken it', { acked: undefined }, { ts: TAKEN }, false],
])('a line without a number is deleted by a mark from %s: %j', (_, particulars, mark, isDeleted) => {
  const line: HistEntry = { r: 'me', kind: 'text', text: 'x', ts: NOW - 500, acked: NOW + 500, pend: 1, ...particulars }
  const local: HistEntry[] = [{ r: 'cc', text: 'known', seq: 7, ts: TAKEN }, line]
  expect(deletedUnnumbered(local, [{ seq: 8, ...mark }], SKEW_MS)).toEqual(isDeleted ? [line] : [])
})

test('of lines sent at once, each mark deletes the one that the cloud took at its moment', () => {
  const lines = [0, 800, 1600].map(
    (at): HistEntry => ({ r: 'me', text: 'ok', ts: NOW + at, acked: NOW + at + 90, pend: 1 }),
  )
  const marks = [2, 1].map((at) => ({ seq: at, ts: NOW + at * 800 + 40 }))
  expect(deletedUnnumbered(lines, marks, 0)).toEqual([lines[2], lines[1]])
})
