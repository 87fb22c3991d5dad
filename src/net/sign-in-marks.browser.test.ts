import { afterEach, expect, test, vi } from 'vitest'
import { isSessionAlive, markSessionAlive } from './sign-in-marks'

const MINUTE_MS = 60_000

afterEach(() => void vi.useRealTimers())

test.each<[string, { type: string; awayMs?: number; pages?: number; from?: object; discarded?: boolean }, boolean]>([
  ['that the system took from a locked phone', { type: 'reload', awayMs: MINUTE_MS }, true],
  ['that the browser had put to sleep', { type: 'back_forward', awayMs: MINUTE_MS, discarded: true }, true],
  ['to which an address leads after a while elsewhere', { type: 'navigate', awayMs: MINUTE_MS }, true],
  ['that Back reaches from another site', { type: 'back_forward', pages: 1 }, true],
  ['that Back reaches from a page of ours', { type: 'back_forward', awayMs: MINUTE_MS, from: {} }, true],
  ['that a browser brings back at once', { type: 'back_forward' }, false],
  ['that a browser brings back later', { type: 'back_forward', awayMs: MINUTE_MS, pages: 1 }, false],
])('a page %s', (_, { type, awayMs = 0, pages = 0, from = null, discarded = false }, alive) => {
  vi.useFakeTimers()
  markSessionAlive()
  vi.advanceTimersByTime(awayMs)
  vi.spyOn(history, 'length', 'get').mockReturnValue(history.length + pages)
  vi.stubGlobal('performance', { getEntriesByType: () => [{ type }] })
  vi.stubGlobal('navigation', { activation: { from } })
  Object.defineProperty(document, 'wasDiscarded', { value: discarded, configurable: true })
  expect(isSessionAlive()).toBe(alive)
})
