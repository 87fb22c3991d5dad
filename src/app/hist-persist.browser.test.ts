/*
 * Steps a persister through its two idle moments on a fake clock and looks at what reaches the
 * store. Most saves go through a spy on the real local storage, so a test can count or refuse
 * writes and still read the stored text. Idle callbacks are plain timers here, which lets the
 * clock stop between making a text and writing it.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { local } from '@/net/storage'
import { attachLifecycle, createHistPersist, PERSIST_GAP_MS, PERSIST_RETRY_MS } from './hist-persist'

function setUp() {
  let list: number[] = []
  const storage = { get: local.get, set: vi.fn(local.set) }
  const persister = createHistPersist({ key: 'tamsel_hist', write: () => JSON.stringify(list), storage })
  // `attachLifecycle` returns its own undoing; without it a later test's 'pagehide' would also
  // flush this persister.
  onTestFinished(attachLifecycle(persister))
  function save(...next: number[]): void {
    list = next
    persister.request()
  }
  return { save, set: storage.set, persister }
}

/** One idle moment makes the text, the next writes it. */
const IDLE_MS = 2

function hide(): void {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  document.dispatchEvent(new Event('visibilitychange'))
}

beforeEach(() => {
  // The gap and the retry are measured with `performance.now()`, so that clock has to move with
  // the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  // A page that is idle as soon as the clock moves.
  vi.spyOn(window, 'requestIdleCallback').mockImplementation((chore) => window.setTimeout(chore))
  vi.spyOn(window, 'cancelIdleCallback').mockImplementation((request) => clearTimeout(request))
})

test('a burst of changes is written when the page is idle and then once more, and the same text never again', () => {
  const { save, set } = setUp()
  save(1)
  expect(set).not.toHaveBeenCalled()
  vi.advanceTimersByTime(IDLE_MS)
  for (let n = 2; n <= 10; n++) save(n)
  // Nine saves share one wait. The clock now reaches 1000 ms, just short of a full gap after the
  // first write, so '[1]' is still there.
  vi.advanceTimersByTime(PERSIST_GAP_MS - IDLE_MS)
  expect(local.get('tamsel_hist')).toBe('[1]')
  vi.advanceTimersByTime(2 * IDLE_MS)
  expect(local.get('tamsel_hist')).toBe('[10]')
  save(10)
  vi.runAllTimers()
  expect(set).toHaveBeenCalledTimes(2)
})

// In the last case the page hides with nothing owed; the save itself then finds it hidden and
// flushes at once.
test.each<[string, () => unknown, () => unknown]>([
  ['is closed', () => {}, () => window.dispatchEvent(new Event('pagehide'))],
  ['is hidden', () => {}, hide],
  ['was hidden before', hide, () => {}],
])('a save does not wait for an idle moment when the page %s', (_, before, after) => {
  const { save } = setUp()
  before()
  save(1)
  after()
  expect(local.get('tamsel_hist')).toBe('[1]')
})

test('a save that still waits when the list is wiped writes nothing', () => {
  const { save, set } = setUp()
  save(1)
  save()
  vi.runAllTimers()
  expect(set).not.toHaveBeenCalled()
})

describe('between the two idle moments of a save', () => {
  function setUpHalfway() {
    const setting = setUp()
    setting.save(1)
    vi.advanceTimersByTime(0)
    expect(setting.set).not.toHaveBeenCalled()
    return setting
  }

  test('a page that goes away writes it', () => {
    setUpHalfway()
    window.dispatchEvent(new Event('pagehide'))
    expect(local.get('tamsel_hist')).toBe('[1]')
  })

  test('a change is written by the next save', () => {
    const { save } = setUpHalfway()
    // A wait is still running, so this only marks the value as changed; the second idle moment
    // writes '[1]' and then schedules the save of '[2]'.
    save(2)
    vi.runAllTimers()
    expect(local.get('tamsel_hist')).toBe('[2]')
  })

  test('a wipe leaves nothing to write', () => {
    const { persister, set } = setUpHalfway()
    persister.forget()
    vi.runAllTimers()
    expect(set).not.toHaveBeenCalled()
  })
})

test('after a refused write the next waits long, unless the page goes away', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { save, set } = setUp()
  set.mockReturnValueOnce(false).mockReturnValueOnce(false)
  save(1)
  vi.advanceTimersByTime(IDLE_MS)
  // A text this short is not halved and tried again, so the refusal just sets the next try 30 s
  // off.
  save(2)
  vi.advanceTimersByTime(PERSIST_RETRY_MS - IDLE_MS)
  expect(set).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(2 * IDLE_MS)
  expect(set).toHaveBeenCalledTimes(2)
  // The second refusal left the value owed, and a flush does not look at the waiting time.
  window.dispatchEvent(new Event('pagehide'))
  expect(local.get('tamsel_hist')).toBe('[2]')
})

test('what does not fit is stored in part, and whole once there is room again', () => {
  let free = 50_000
  const all = Array.from({ length: 90 }, (_, at) => `${at}`.padStart(1000, '.'))
  const storage = {
    get: local.get,
    set: vi.fn((key: 'tamsel_hist', text: string) => text.length <= free && local.set(key, text)),
  }
  const persister = createHistPersist({
    key: 'tamsel_hist',
    write: (room) => JSON.stringify(all.slice(-Math.floor(room / 1010))),
    storage,
  })
  const save = () => {
    persister.request()
    persister.flush()
    return JSON.parse(local.get('tamsel_hist') ?? '[]')
  }
  // All 90 entries make 90,271 characters, more than the 50,000 free. Half of that, 45,135.5,
  // divided by 1010 leaves 44 entries, whose 44,133 characters fit.
  const part = save()
  expect(part.length).toBeGreaterThan(10)
  expect(part).toEqual(all.slice(-part.length))

  free = Infinity
  vi.advanceTimersByTime(PERSIST_RETRY_MS)
  expect(save()).toEqual(all)
})

test('a key that was wiped comes back only with content', () => {
  const { save } = setUp()
  save(1)
  vi.runAllTimers()
  // The persister still remembers '[1]' as written; only a look into the store tells it that the
  // key is gone.
  local.remove('tamsel_hist')
  save()
  vi.runAllTimers()
  expect(local.get('tamsel_hist')).toBeNull()
  // The second time it is the very text that was written last: the same person, back again.
  for (let round = 0; round < 2; round++) {
    local.remove('tamsel_hist')
    save(1)
    vi.runAllTimers()
    expect(local.get('tamsel_hist')).toBe('[1]')
  }
})
