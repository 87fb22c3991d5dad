import { expect, test } from 'vitest'
import type { HistEntry } from './hist-entry'
import { bindLiveReplyRid, persistLiveReplyRid, sameReplyRid } from './reply-rid'

const REPLY: HistEntry = { r: 'cc', rid: 'r1' }

test.for<[Partial<HistEntry>, boolean]>([
  [{ brain: 'assistant' }, true],
  [{ brain: 'agent:x' }, false],
  [{ interim: 1 }, false],
  [{ r: 'me' }, false],
])('with %j it is the same reply: %s', ([fields, same]) => {
  expect(sameReplyRid(REPLY, { ...REPLY, ...fields })).toBe(same)
})

test('a live reply is written once, and only when a frame gave it an id', () => {
  const local: HistEntry[] = []
  const live: HistEntry & { urls: string[] } = { r: 'cc', urls: ['/v/1'] }
  const persist = () => persistLiveReplyRid(live, 'hi', 'assistant', local, (entry) => local.push(entry))
  bindLiveReplyRid(live, { rid: 'r1', interim: 1 })
  expect(persist()).toBe(false)
  bindLiveReplyRid(live, { rid: 'r1' })
  expect([persist(), persist()]).toEqual([true, true])
  expect(local).toEqual([{ ...REPLY, brain: 'assistant', kind: 'voice', text: 'hi', urls: ['/v/1'] }])
})
