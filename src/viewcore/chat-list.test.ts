import { expect, test } from 'vitest'
import { entriesIn } from '@/util/hist-entry'
import { ViewChatList } from './chat-list'

const { displayable, idOf, sameEntry, sorted } = ViewChatList

test.for([
  [{ text: 'hi' }, true],
  [{ text: '   ' }, false],
  [{ text: ' ', receipts: [{ t: 'Saved' }] }, true],
  [{ text: ' ', receipts: [{ t: ' ' }, null] }, false],
  [{ work: { steps: [{ t: 'Read' }] } }, true],
  [{ kind: 'from-the-future', text: 'hi' }, true],
  [{ t: 'old' }, true],
  [{ t: 'old', text: '' }, false],
  [{ kind: 'image', text: 'a caption', urls: [''] }, false],
  [{ kind: 'image', urls: ['', '/a.png'] }, true],
  [{ kind: 'voice', url: '/a.wav' }, true],
  [{ kind: 'voice', work: { steps: [] } }, false],
])('%j is drawn: %s', ([entry, drawn]) => {
  expect(entriesIn([entry]).map(displayable)).toEqual([drawn])
})

test('old entries stand first, then the numbered, then the pending, whatever their times', () => {
  const inOrder = [
    { ts: 900 },
    { ts: 900, name: 'a tie keeps its place' },
    { seq: 1, ts: 500 },
    { seq: 2, ts: 100 },
    { seq: 2, ts: 200 },
    { pend: 1, ts: 1 },
  ] as const
  const [a, b, ...rest] = inOrder
  expect(sorted([...rest.reverse(), a, b])).toEqual(inOrder)
})

test('only a safe whole number above 0 numbers an entry', () => {
  const stamps = entriesIn([12, '0012', 0, -3, 2.5, 2 ** 53, 'x'].map((seq) => ({ seq, ts: 3 }))).map(idOf)
  expect(stamps).toEqual(['s12.3', 's12.3', 't3', 't3', 't3', 't3', 't3'])
  expect(sameEntry({ r: 'me', seq: 1 }, { r: 'me', seq: 1, text: 'x' })).toBe(true)
  expect(sameEntry({ r: 'me', seq: 1 }, { r: 'cc', seq: 1 })).toBe(false)
})
