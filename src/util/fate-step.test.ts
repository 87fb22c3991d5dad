import { expect, test } from 'vitest'
import type { Down } from '@/wire/types'
import { type FateState, fateStep, legacyCount, type StepReceipt } from './fate-step'

const line = { brain: 'assistant', cmid: 'a', at: 0 }
const queued = (position: number, why?: 'behind'): Down<'turn_queued'> => ({
  type: 'turn_queued',
  ...line,
  position,
  why,
})
const taken = (n: number, stage?: 'handed' | 'read'): Down<'turn_merged_into_running'> => ({
  type: 'turn_merged_into_running',
  ...line,
  n,
  stage,
})
const read: StepReceipt = { type: 'turn_input_read', ...line }
const uncertain: StepReceipt = { type: 'turn_input_uncertain', ...line }

test.each<[FateState, StepReceipt, FateState, number]>([
  ['', queued(3), 'queued', 3],
  ['', queued(9), 'queued', 3],
  ['', queued(1), 'queued', 1],
  ['', queued(0), 'queued', 3],
  ['queued', queued(1), 'queued', 2],
  ['editing', queued(0), 'editing', 2],
  ['handed', queued(1), 'queued', 3],
  ['', taken(1, 'handed'), 'handed', 2],
  ['editing', taken(1), 'handed', 1],
  ['read', taken(1, 'handed'), 'read', 2],
  ['queued', uncertain, 'uncertain', 1],
  ['read', uncertain, 'read', 2],
  ['uncertain', queued(5), 'uncertain', 2],
  ['uncertain', taken(1, 'read'), 'read', 2],
  ['uncertain', read, 'read', 2],
])('with two lines waiting, %j and %j give %j and %i', (prev, receipt, state, count) => {
  expect(fateStep(prev, receipt, 2)).toMatchObject({ state, count })
})

test('only a reason that we have words for is kept', () => {
  expect(fateStep('', queued(1, 'behind'), 0).why).toBe('behind')
  expect(fateStep('', Object.assign(queued(1), { why: 'constructor' }), 0).why).toBe('')
})

test.each([
  [taken(2), 1],
  [taken(5), 0],
  [taken(0), 0],
])('a merge that names no line, %j, leaves %i of three', (receipt, left) => {
  expect(legacyCount(receipt, 3)).toBe(left)
})
