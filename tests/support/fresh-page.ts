/** Page tests share one origin, so each starts with empty storage and on the real clock. */

import { afterEach, beforeEach, vi } from 'vitest'

const clearStorage = () => {
  localStorage.clear()
  sessionStorage.clear()
}

clearStorage()
beforeEach(clearStorage)
afterEach(() => {
  vi.useRealTimers()
})
