import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { local } from '@/net/storage'
import { attachLifecycle, createHistPersist, PERSIST_GAP_MS, PERSIST_RETRY_MS } from './hist-persist'

function setUp() {
  let list: number[] = []
  const storage = { get: local.get, set: vi.fn(local.set) }
  const persister = createHistPersist({ key: 'list', get: () => list, storage })
  onTestFinished(attachLifecycle(persister))
  function save(...next: number[]): void {
    list = next
    persister.request()
  }
  return { save, set: storage.set }
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))

test('a burst of changes is written at once and then once more, and the same text never again', () => {
  const { save, set } = setUp()
  for (let n = 1; n <= 10; n++) save(n)
  expect(local.get('list')).toBe('[1]')
  vi.advanceTimersByTime(PERSIST_GAP_MS)
  expect(local.get('list')).toBe('[10]')
  save(10)
  vi.runAllTimers()
  expect(set).toHaveBeenCalledTimes(2)
})

test('after a refused write the next waits long, unless the page goes away', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { save, set } = setUp()
  set.mockReturnValueOnce(false).mockReturnValueOnce(false)
  save(1)
  save(2)
  vi.advanceTimersByTime(PERSIST_RETRY_MS - 1)
  expect(set).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(1)
  expect(set).toHaveBeenCalledTimes(2)
  window.dispatchEvent(new Event('pagehide'))
  expect(local.get('list')).toBe('[2]')
})

test('a key that was wiped comes back only with content', () => {
  const { save } = setUp()
  save(1)
  local.remove('list')
  save()
  vi.runAllTimers()
  expect(local.get('list')).toBeNull()
  // The second time it is the very text that was written last: the same person, back again.
  for (let round = 0; round < 2; round++) {
    local.remove('list')
    save(1)
    vi.runAllTimers()
    expect(local.get('list')).toBe('[1]')
  }
})
