import { expect, test } from 'vitest'
import { noteServerTs, serverSkew } from './server-clock'

const NOW = 1_000_000

test('the skew is the largest of the last ten usable samples', () => {
  for (const useless of [0, -1, Number.NaN, 'soon', undefined]) expect(noteServerTs(useless, NOW)).toBe(false)
  expect(serverSkew()).toBe(0)

  noteServerTs(NOW + 2000, NOW)
  for (let late = 1; late <= 9; late++) noteServerTs(NOW - late, NOW)
  expect(serverSkew()).toBe(2000)

  noteServerTs(String(NOW - 10), NOW)
  expect(serverSkew()).toBe(-1)
})
