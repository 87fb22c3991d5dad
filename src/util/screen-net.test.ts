import { afterEach, expect, test, vi } from 'vitest'
import type { HistEntry } from './hist-entry'
import { makeScreenNet, type ScreenNetDeps } from './screen-net'

const LANDED: HistEntry[] = [
  { r: 'cc', text: 'one' },
  { r: 'cc', text: 'two' },
]

function setUp(deps: Partial<ScreenNetDeps> = {}) {
  const render = vi.fn(() => net.noteRender())
  const net = makeScreenNet({ render, send: () => true, ...deps })
  return { net, render }
}

afterEach(() => void vi.useRealTimers())

test('a pass that redrew is left alone; one that did not is redrawn and reported', () => {
  const { net, render } = setUp({ coveredByLive: ({ text }) => text === 'one' })
  const mark = net.mark()
  net.noteRender()
  expect(net.afterMerge('history:reconcile', LANDED, mark)).toBe(false)

  expect(net.afterMerge('history:reconcile', LANDED, net.mark())).toBe(true)
  expect(render).toHaveBeenCalledOnce()
  expect(net.audit('visible:resume')).toBe(false)
  expect(net.sent()).toEqual([
    { type: 'client_view_gap', surface: 'phone', path: 'history:reconcile', missing: 1, thread: 'other', ver: '' },
  ])
})

test('a reply that keeps growing holds the redraw back for 15 s, and the gap is reported once', () => {
  vi.useFakeTimers()
  const { net, render } = setUp({ liveBusy: () => true })
  net.afterMerge('a', LANDED, net.mark())
  net.afterMerge('b', LANDED, net.mark())
  vi.advanceTimersByTime(14_999)
  expect(render).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(render).toHaveBeenCalledOnce()
  expect(net.sent()).toMatchObject([{ path: 'a', missing: 2 }])
})

test('five reports wait for the line', () => {
  const send = vi.fn(() => false)
  const { net } = setUp({ send })
  for (let count = 0; count < 6; count++) net.report('x', 1)
  net.flush()
  expect(net.unsentCount()).toBe(5)
  send.mockClear().mockReturnValue(true)
  net.flush()
  expect([send.mock.calls.length, net.unsentCount()]).toEqual([5, 0])
})
