import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { APPVER } from '@/app-version'
import { cacheOf } from '@/util/version-cache'
import { watchForRollback } from './rollback'

const OURS = cacheOf(APPVER)
const BEFORE = cacheOf('v0')
const HOUR_MS = 3_600_000

let marker: string | undefined
let names: string[]

beforeEach(() => {
  vi.useFakeTimers()
  window.ewAppVer = undefined
  marker = undefined
  names = ['echowell-v9x', BEFORE, OURS]
  // Real cache storage takes real time, and nothing here says when it has ended without doing anything.
  const leaves = (state: string) => async () => {
    marker = state
  }
  const cache = { put: leaves('written'), delete: leaves('deleted') }
  vi.stubGlobal('caches', { keys: async () => names, open: async () => cache })
  vi.spyOn(performance, 'getEntriesByType').mockReturnValue([])
})
afterEach(() => void vi.useRealTimers())

async function reloadsOfOneStart(): Promise<number> {
  const reload = vi.fn()
  watchForRollback(reload)
  await vi.advanceTimersByTimeAsync(120_000)
  return reload.mock.calls.length
}

test('a page that stays dead after its rollback is not reloaded again', async () => {
  expect([await reloadsOfOneStart(), await reloadsOfOneStart(), marker]).toEqual([1, 0, 'written'])
  expect(JSON.parse(localStorage.ew_rollback_event)).toMatchObject({ from: OURS, to: BEFORE })
})

test.each<[string, () => unknown]>([
  ['there is nothing to go back to', () => names.splice(1, 1)],
  ['the page is still loading', () => vi.spyOn(document, 'readyState', 'get').mockReturnValue('interactive')],
  [
    'the guard cannot be stored',
    () =>
      vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
        throw new DOMException('Full', 'QuotaExceededError')
      }),
  ],
])('no reload when %s', async (_, arrange) => {
  arrange()
  expect(await reloadsOfOneStart()).toBe(0)
})

test.each([
  [23, undefined],
  [25, 'deleted'],
])('a healthy start %i hours after the rollback', async (hours, expected) => {
  window.ewAppVer = 'v0'
  Object.assign(localStorage, { ew_rollback_from: OURS, ew_rollback_at: Date.now() - hours * HOUR_MS })
  expect([await reloadsOfOneStart(), marker]).toEqual([0, expected])
})
