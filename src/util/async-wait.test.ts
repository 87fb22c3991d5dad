import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { t } from '@/i18n'
import { waitForVad, withTimeout } from './async-wait'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a download may take any time while bytes arrive or the page sleeps, and 8 s while nothing happens', async () => {
  let progress = () => {}
  const failed = vi.fn()
  waitForVad((onProgress) => {
    progress = onProgress
    return new Promise(() => {})
  }).catch(failed)
  for (let n = 0; n < 5; n++) {
    await vi.advanceTimersByTimeAsync(7000)
    progress()
  }
  vi.setSystemTime(Date.now() + 60_000)
  await vi.advanceTimersByTimeAsync(8100)
  expect(failed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(100)
  expect(failed).toHaveBeenCalledWith(new Error(t('vad.lib_fail')))
  expect(vi.getTimerCount()).toBe(0)
})

test('a time-out is known by its name', async () => {
  const outcome = withTimeout(new Promise(() => {}), 50).catch((error) => error)
  await vi.advanceTimersByTimeAsync(50)
  expect(await outcome).toHaveProperty('name', 'TimeoutError')
})
