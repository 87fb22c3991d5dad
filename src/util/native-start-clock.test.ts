/*
 * Runs the start clock on fake time and checks at which millisecond a start that never settles is
 * given up.
 */
import { expect, test, vi } from 'vitest'
import { createStartClock } from './native-start-clock'

test.for([
  [[], 120_000],
  [[-1], 18_000],
  [[119_000], 137_000],
  [[1000, 11_000], 19_000],
] as const)('armed at %j, a start is given up after %i ms', async ([armedAt, limit]) => {
  vi.useFakeTimers({ now: 0 })
  const clock = createStartClock()
  // Minus one arms before the wait begins, so 18,000 holds from the start. Of 1000 and 11,000 the
  // first counts: 1000 + 18,000 = 19,000.
  for (const at of armedAt) at < 0 ? clock.arm() : setTimeout(clock.arm, at)
  const ended = clock.wait(new Promise(() => {})).then((result) => [result, Date.now()])
  await vi.runAllTimersAsync()
  expect(await ended).toEqual([{ ok: false, timeout: true }, limit])
  vi.useRealTimers()
})
