import { expect, test } from 'vitest'
import { layerShift, shouldCommit } from './rules'

test.each([
  [98, 0, 390, true],
  [97, 0, 390, false],
  [49, 0.45, 390, true],
  [48, 2, 390, false],
  [300, -0.45, 390, false],
  [59, 0, 200, false],
])('a release at %d px and %d px/ms on %d px goes back: %s', (fwd, speed, width, back) => {
  expect(shouldCommit(fwd, speed, width)).toBe(back)
})

test('the layers mirror, and stop at the edges', () => {
  expect(layerShift(200, 400, true)).toEqual({ upper: -200, lower: 60, shade: 0.16 })
  expect(layerShift(-50, 400, false)).toEqual({ upper: 0, lower: -120, shade: 0.32 })
  expect(layerShift(900, 400, false).upper).toBe(400)
})
