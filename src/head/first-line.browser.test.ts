import { expect, test, vi } from 'vitest'
import { openFirstLine } from './first-line'

test('an early line is closed when the app’s script never comes, and left alone when the app has it', () => {
  vi.useFakeTimers()
  const close = vi.fn()
  vi.stubGlobal('WebSocket', function (this: object) {
    Object.assign(this, { close })
  })
  openFirstLine()
  expect(window.firstLine).toBeDefined()
  vi.runAllTimers()
  expect([close.mock.calls.length, window.firstLine]).toEqual([1, undefined])

  openFirstLine()
  window.firstLine = undefined
  vi.runAllTimers()
  expect(close).toHaveBeenCalledTimes(1)
  vi.useRealTimers()
})
