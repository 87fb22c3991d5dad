import { expect, test } from 'vitest'
import { capBytes } from './audio-cap'

test('the oldest that may go are dropped, and no more than needed', () => {
  const dropped: number[] = []
  const left = capBytes(
    [0, 5, 3, 4, 2],
    8,
    (bytes) => bytes,
    (bytes) => bytes !== 5,
    (bytes) => dropped.push(bytes),
  )
  expect([dropped, left]).toEqual([[3, 4], 7])
})
