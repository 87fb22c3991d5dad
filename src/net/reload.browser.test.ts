import { expect, test, vi } from 'vitest'
import { reloadPage } from './reload'

test('a page that cannot start again stays, and goes only when it is asked once more', async () => {
  vi.useFakeTimers()
  const reloads = vi.fn((navigation: Event) => navigation.preventDefault())
  Reflect.get(window, 'navigation').addEventListener('navigate', reloads)
  const fetched = vi.fn().mockRejectedValueOnce(new TypeError('offline')).mockResolvedValue(new Response())
  vi.stubGlobal('fetch', fetched)

  expect(await reloadPage()).toBe(false)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([fetched, reloads].map(({ mock }) => mock.calls.length)).toEqual([1, 0])

  for (const _ of ['tap', 'tap']) expect(await reloadPage()).toBe(true)
  await expect.poll(() => reloads).toHaveBeenCalledOnce()
})
