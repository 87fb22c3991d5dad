import { expect, test } from 'vitest'
import { t } from '@/i18n'
import { missingSide, numText, readSum } from './readstate'

test.each([
  [2, 3, 5, ''],
  [0, 0, 0, ''],
  [2, null, null, 'b'],
  ['7', 3, null, 'a'],
  [Number.NaN, Number.POSITIVE_INFINITY, null, 'both'],
])('%s + %s is %s, missing "%s"', (a, b, sum, missing) => {
  expect([readSum(a, b), missingSide(a, b)]).toEqual([sum, missing])
})

test('a real zero is shown; an unread number never looks like one', () => {
  expect([numText(0, t), numText(null, t), numText(null)]).toEqual(['0', "Couldn't read", 'read.unread'])
})
