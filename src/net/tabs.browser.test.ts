import { expect, test, vi } from 'vitest'
import { afterTab } from './tabs'

test('whoever waits for the end of a tab hears of it once, however many wait for the same', async () => {
  let end = () => {}
  const ended = new Promise<void>((resolve) => {
    end = resolve
  })
  await new Promise<void>((begun) => {
    void navigator.locks.request('uvra-tab:other', () => {
      begun()
      return ended
    })
  })
  const sendLines = vi.fn()
  const tellOfKey = vi.fn()
  for (const step of [tellOfKey, sendLines, sendLines]) afterTab('other', step)
  end()
  await expect.poll(() => sendLines.mock.calls).toEqual([['other']])
  expect(tellOfKey).toHaveBeenCalledOnce()
})
