import { expect, test } from 'vitest'
import { reconcileSnapshotRow, terminalOverridesBusy } from './busy-truth'

const working = { busy: true, activity: 'Reading', task: '', startedAt: 500, cloudAt: 1000, lastAt: 7 }

test.each([
  ['an idle row of an older snapshot', working, { busy: false }, 900, 'keep'],
  ['an idle row of a newer snapshot', working, { busy: false }, 1100, 'clear'],
  ['an idle row of a snapshot without a time', working, { busy: false }, 0, 'clear'],
  ['an idle row against a status without a time', { ...working, cloudAt: 0 }, { busy: false }, 900, 'clear'],
  ['a row that does not say', working, {}, 1100, 'keep'],
  ['an idle row with a closing word', working, { busy: false, activity: 'Done' }, 900, 'set'],
])('%s', (_, known, row, dashAt, op) => {
  expect(reconcileSnapshotRow(known, row, dashAt, 99).op).toBe(op)
})

test('a row keeps the times that it leaves out, and only a real change counts as progress', () => {
  expect(reconcileSnapshotRow(working, { busy: true, activity: 'Reading' }, 0, 99)).toEqual({
    op: 'set',
    entry: working,
  })
  expect(reconcileSnapshotRow(working, { busy: true, activity: 'Writing' }, 0, 99)).toMatchObject({
    entry: { startedAt: 500, lastAt: 99 },
  })
})

test.each([
  ['at the last progress', true, 50, 50, true],
  ['before later progress', true, 50, 51, false],
  ['before the start of a turn without progress', true, 9, 0, false],
  ['of an idle agent', false, 50, 50, false],
])('the end of a task %s', (_, busy, at, lastAt, overrides) => {
  expect(terminalOverridesBusy(busy, { at }, lastAt, 10)).toBe(overrides)
})
