import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { APPVER } from '@/app-version'
import { cacheOf, ROLLBACK_URL, STARTED_URL } from '@/util/version-cache'
import { watchForRollback } from './rollback'

const OURS = cacheOf(APPVER)
const BEFORE = cacheOf('v0')
const HOUR_MS = 3_600_000

let notes: Record<string, string>
let names: string[]

beforeEach(() => {
  vi.useFakeTimers()
  window.ewAppVer = undefined
  notes = {}
  names = ['echowell-v9x', BEFORE, OURS]
  // What the browser does takes real time, and nothing here says when it has ended without doing anything.
  const noteOf = (text = '') => ({ text: async () => text })
  vi.stubGlobal('Response', function (this: object, text: string) {
    Object.assign(this, { body: text })
  })
  const cache = {
    put: async (url: string, { body }: { body: string }) => (notes[url] = body),
    delete: async (url: string) => delete notes[url],
  }
  const match = async (url: string) => (url === '/' || url in notes ? noteOf(notes[url]) : undefined)
  vi.stubGlobal('caches', { keys: async () => names, open: async () => cache, match })
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockResolvedValue(undefined)
  vi.spyOn(performance, 'getEntriesByType').mockReturnValue([])
})
afterEach(() => void vi.useRealTimers())

async function reloadsOfOneStart(): Promise<number> {
  const reload = vi.fn()
  watchForRollback(reload, () => {})
  await vi.advanceTimersByTimeAsync(120_000)
  return reload.mock.calls.length
}

test('a page that stays dead after its rollback is not reloaded again', async () => {
  expect([await reloadsOfOneStart(), await reloadsOfOneStart(), notes[ROLLBACK_URL]]).toEqual([1, 0, BEFORE])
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

test('it goes back to the release that started last, not to the one that failed in between', async () => {
  names = [OURS, 'echowell-v0', 'echowell-v00']
  notes[STARTED_URL] = 'echowell-v00'
  expect([await reloadsOfOneStart(), notes[ROLLBACK_URL]]).toEqual([1, 'echowell-v00'])
})

test.each([
  [23, BEFORE],
  [25, undefined],
])('a healthy start %i hours after the rollback', async (hours, expected) => {
  window.ewAppVer = 'v0'
  notes[ROLLBACK_URL] = BEFORE
  Object.assign(localStorage, { ew_rollback_from: OURS, ew_rollback_at: Date.now() - hours * HOUR_MS })
  expect([await reloadsOfOneStart(), notes[ROLLBACK_URL]]).toEqual([0, expected])
})
