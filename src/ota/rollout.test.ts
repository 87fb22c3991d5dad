import { expect, test } from 'vitest'
import { isWithinRollout } from './rollout'

const device = (end: string) => `ffffffff-ffff-4fff-bfff-ffff${end}`

test.each([
  [50, device('80000000'), false],
  [51, device('80000000'), true],
  [50, device('7fffffff'), true],
  [99, device('ffffffff'), false],
  [100, device('ffffffff'), true],
  [1, device('00000000'), true],
  [0, device('00000000'), false],
  ['25%', device('50000000'), false],
  [12.9, device('20000000'), false],
  [1, 'ffffffff', true],
  [0, '', false],
  [null, device('ffffffff'), true],
  ['soon', device('ffffffff'), true],
])('at %j the device %j takes a release: %j', (share, id, within) => {
  expect(isWithinRollout(share, id)).toBe(within)
})
