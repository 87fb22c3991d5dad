import { expect, test, vi } from 'vitest'
import type { HistEntry } from './hist-entry'
import { bindLiveReplyRid, type LiveReplyRid, mountLiveReplyRid, persistLiveReplyRid, sameReplyRid } from './reply-rid'

interface Control {
  closest(): Control | null
}

const REPLY: HistEntry = { r: 'cc', rid: 'r1' }
const newLive = (): LiveReplyRid<Control> => ({ r: 'cc', urls: ['/v/1'], bufs: [] })

test.for<[Partial<HistEntry>, boolean]>([
  [{ brain: 'orlavo' }, true],
  [{ brain: 'agent:x' }, false],
  [{ interim: 1 }, false],
  [{ r: 'me' }, false],
])('with %j it is the same reply: %s', ([fields, same]) => {
  expect(sameReplyRid(REPLY, { ...REPLY, ...fields })).toBe(same)
})

test('a live reply is written once, and only when a frame gave it an id', () => {
  const local: HistEntry[] = []
  const live = newLive()
  const persist = () => persistLiveReplyRid(live, 'hi', 'assistant', local, (entry) => local.push(entry))
  bindLiveReplyRid(live, { rid: 'r1', interim: 1 })
  expect(persist()).toBe(false)
  bindLiveReplyRid(live, { rid: 'r1' })
  expect([persist(), persist()]).toEqual([true, true])
  expect(local).toEqual([{ ...REPLY, brain: 'assistant', kind: 'voice', text: 'hi', urls: ['/v/1'] }])
})

test('a voice entry takes over the player that is live for it', () => {
  const bubble = { closest: () => null }
  const h = { el: { closest: () => bubble }, setText: vi.fn(), setUrls: vi.fn(), setLazy: vi.fn() }
  const lives = { 1: { ...newLive(), rid: 'r1', h } }
  const log = { append: vi.fn() }
  expect(mountLiveReplyRid<Control>({ ...REPLY, kind: 'text' }, lives, log)).toBe(false)
  expect(mountLiveReplyRid<Control>({ ...REPLY, kind: 'voice', url: '/v/1', durSec: 3 }, lives, log)).toBe(true)
  expect(log.append.mock.calls).toEqual([[bubble]])
  expect(h.setLazy).toHaveBeenCalledWith(['/v/1'], 3)
})
