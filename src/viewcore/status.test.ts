/*
 * Checks the status table against the wire contract, then feeds `of` values that lie just outside
 * it.
 */
import { expect, test } from 'vitest'
import { ORCH_STEP_STATUS } from '@/wire/frames'
import { ViewStatus } from './status'

test('every status of the contract is known; three end a step, and three move', () => {
  expect(ORCH_STEP_STATUS.filter((status) => !ViewStatus.of(status).known)).toEqual([])
  expect(ViewStatus.ALL.filter(ViewStatus.isTerminal)).toEqual(['done', 'failed', 'skipped'])
  expect(ViewStatus.ALL.filter(ViewStatus.glows)).toEqual(['running', 'verifying', 'retrying'])
})

// 'done ' keeps its space, since only blank text becomes an empty key; 'constructor' must not be
// found through an object's prototype.
test.each([
  ['done ', 'done ', 'unrecognized'],
  ['constructor', 'constructor', 'unrecognized'],
  [5, '5', 'unrecognized'],
  ['  ', '', 'nostatus'],
  [undefined, '', 'nostatus'],
])('%j is never guessed to be a status', (given, raw, name) => {
  const view = { raw, known: false, phase: 'unknown', terminal: false, i18nKey: `orch.st.${name}` }
  expect(ViewStatus.of(given)).toMatchObject(view)
})
