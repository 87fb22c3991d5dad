/*
 * Checks the sample conversions with small inputs whose results can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { b64Pcm16ToF32, downTo16k, f32to16, flatten } from './pcm'

test('samples are clamped, and scaled to either end of 16 bits', () => {
  // The fraction is cut off: 0.5 × 32767 = 16383.5 becomes 16383. NaN passes through the clamp and
  // is stored as 0.
  const pcm = new Int16Array(f32to16(Float32Array.of(1, -1, 0, 0.5, -0.5, 2, Number.NaN)))
  expect([...pcm]).toEqual([32767, -32768, 0, 16383, -16384, 32767, 0])
})

// The low byte comes first, so 00 80 is -32768, or -1. A last byte without a partner is dropped.
test.each([
  ['both signs', btoa('\x00\x80\xff\x7f\x00\xc0'), [-1, 32767 / 32768, -0.5]],
  ['an odd byte at the end', btoa('\x00\x40\x07'), [0.5]],
  ['no base64', '%%%', []],
  ['nothing', undefined, []],
])('base64 with %s', (_, text, samples) => {
  expect([...b64Pcm16ToF32(text)]).toEqual(samples)
})

test('blocks are joined in order', () => {
  expect([...flatten([Float32Array.of(1, 2), Float32Array.of(), Float32Array.of(3, 4, 5)])]).toEqual([1, 2, 3, 4, 5])
})

test('44.1 kHz comes down in boxes of two and three', () => {
  const ramp = new Float32Array(441).map((_, i) => i)
  // The ratio is 2.75625: the first box averages 0 and 1, the second 2, 3 and 4.
  const down = downTo16k(ramp, 44_100)
  expect([down.length, down[0], down[1]]).toEqual([160, 0.5, 3])
  expect(downTo16k(ramp, 16_000)).toBe(ramp)
})
