import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { escFeed, fmtDate, fmtElapsed, fmtTime } from './format'
import { feedTime, fmtCountdown } from './sheet-times'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const at = (local: string) => new Date(local).getTime()

beforeEach(() => {
  vi.useFakeTimers({ now: at('2026-03-01T00:02') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test.each([
  ['2026-03-01T09:05', '09:05'],
  ['2026-02-28T23:58', 'Yesterday 23:58'],
  ['2026-03-02T10:00', '3/2 10:00'],
  ['2025-03-01T10:00', '3/1 10:00'],
])('just after midnight, %s reads "%s"', (time, text) => {
  expect(fmtTime(at(time))).toBe(text)
})

test.each([
  [-1, 'Resetting soon'],
  [30_000, 'in 0 min'],
  [HOUR - 1000, 'in 59 min'],
  [HOUR, 'in 1h 0m'],
  [24 * HOUR - MINUTE, 'in 23h 59m'],
  [48 * HOUR - MINUTE, 'in 1 days'],
])('a reset %d ms ahead reads "%s"', (ms, text) => {
  expect(fmtCountdown(new Date(Date.now() + ms).toISOString())).toBe(text)
})

test.each([
  [-5, '0:00'],
  [Number.NaN, '0:00'],
  [MINUTE - 1, '0:59'],
  [HOUR - 1, '59:59'],
  [100 * HOUR + 61_000, '100:01:01'],
])('%d ms elapsed read "%s"', (ms, text) => {
  expect(fmtElapsed(ms)).toBe(text)
})

test('no time gives no text', () => {
  expect([fmtDate(undefined), fmtCountdown(0), feedTime(Number.NaN)]).toEqual(['', '', ''])
  expect(fmtDate(at('2026-07-04T12:00'))).toBe('7/4')
})

describe('feedTime', () => {
  test('follows the device into another time zone', () => {
    const noon = Date.UTC(2026, 0, 1, 12)
    vi.stubEnv('TZ', 'UTC')
    expect(feedTime(noon)).toMatch(/^12:00/)
    vi.stubEnv('TZ', 'Asia/Seoul')
    expect(feedTime(noon)).toMatch(/^09:00/)
  })
})

test('escFeed escapes the five markup characters, once', () => {
  expect(escFeed(`<a b="c" d='&amp;'>`)).toBe('&lt;a b=&quot;c&quot; d=&#39;&amp;amp;&#39;&gt;')
  expect([escFeed(null), escFeed(0)]).toEqual(['', '0'])
})
