/*
 * Drives the watchdogs on fake time, so that waits pass at once and can be measured to the
 * millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { armPending, clearAllPending, clearPending } from './pending'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('arming a key again restarts its one wait', () => {
  const timedOut = vi.fn()
  armPending('member', 100, timedOut)
  vi.advanceTimersByTime(60)
  armPending('member', 100, timedOut)
  // At 159 ms the first deadline of 100 is long past, while the second, at 160, is still one away.
  vi.advanceTimersByTime(99)
  expect(timedOut).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(timedOut).toHaveBeenCalledOnce()
})

test('a fallback may arm its own key, and that wait can be cancelled', () => {
  const second = vi.fn()
  // The key is removed before the fallback runs. Removed afterwards, it would take the new timer's
  // entry with it, and clearPending could no longer stop that wait.
  armPending('retry', 10, () => armPending('retry', 10, second))
  vi.advanceTimersByTime(10)
  clearPending('retry')
  vi.runAllTimers()
  expect(second).not.toHaveBeenCalled()
})

test('nothing goes off after clearAllPending', () => {
  const timedOut = vi.fn()
  for (const key of ['a', 'b', 'c']) armPending(key, 10, timedOut)
  clearAllPending()
  vi.runAllTimers()
  expect(timedOut).not.toHaveBeenCalled()
})
