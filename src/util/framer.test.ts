import { expect, test } from 'vitest'
import { createFramer } from './framer'
import { flatten } from './pcm'

test.each([8000, 16_000, 44_100, 48_000])('a tone at %i Hz keeps its pitch and length across blocks', (rate) => {
  const wave = (seconds: number) => Math.sin(2 * Math.PI * 100 * seconds)
  const tone = new Float32Array(rate * 4).map((_, i) => wave((i + 0.5) / rate))
  const frames: Float32Array[] = []
  const feed = createFramer(rate, (frame) => frames.push(frame))
  for (let i = 0; i < tone.length; i += 128) feed(tone.subarray(i, i + 128))

  expect(frames).toHaveLength(125)
  const errors = flatten(frames).map((sample, i) => Math.abs(sample - wave((i + 0.5) / 16_000)))
  expect(errors.reduce((a, b) => Math.max(a, b))).toBeLessThan(0.025)
})
