import { expect, test } from 'vitest'
import type { HistEntry } from './hist-entry'
import { createOtherThreadVoice, type OtherThreadVoice } from './other-thread-voice'

function stage(cap?: number) {
  const hist: HistEntry[] = []
  function patch(_: string, anchor: string, urls: string[], text: string): boolean {
    const entry = hist.find((one) => one.urls?.[0] === anchor)
    return !!entry && !!Object.assign(entry, { urls, text })
  }
  const books = createOtherThreadVoice({ pushHist: (entry) => hist.push(entry) > 0, patch, cap })
  return { books, hist, stored: () => hist.map(({ text, urls = [] }) => [text, ...urls].join(' ')) }
}

const two = (books: OtherThreadVoice, turn: number | string = 5) => {
  books.chunk('a', turn, 'u1', 'Hel')
  books.chunk('a', turn, 'u2', 'lo')
}

test.for<[string, (books: OtherThreadVoice) => unknown, string[]]>([
  ['ended twice', (it) => [two(it), it.end('a', 5, 'Hello!'), it.end('a', 5, 'Hello!')], ['Hello! u1 u2']],
  ['ended without words', (it) => [two(it), it.end('a', 5)], ['Hello u1 u2']],
  ['told twice', (it) => [two(it), two(it), it.end('a', 5)], ['Hello u1 u2']],
  ['words only', (it) => [it.end('a', 5, 'Hi'), it.end('a', 6, '  ')], ['Hi']],
  ['a filler', (it) => [two(it, 'flr1'), it.end('a', 'flr1', 'Hello')], []],
  ['walked in on', (it) => [two(it), it.merge('a', 5, ['u3'], ' you')], ['Hello you u1 u2 u3']],
  ['an echo', (it) => [it.chunk('a', 5, 'u1', 'No.'), it.merge('a', 5, ['u2'], ' No. No!')], ['No. No. No! u1 u2']],
  ['its beginning lost', (it) => [it.chunk('a', 5, 'u2', 'lo'), it.merge('a', 5, [], 'Hello')], ['Hello u2']],
  ['in and out', (it) => [two(it), it.merge('a', 5, ['u3'], ' you'), it.end('a', 5, '!')], ['Hello you! u1 u2 u3']],
  ['left, its entry gone', (it) => [it.adopt('a', 5, ['u0'], 'Oh '), two(it), it.end('a', 5)], ['Oh Hello u0 u1 u2']],
  [
    'its number used again',
    (it) => [it.end('a', '5.1', 'Old'), it.forgetTurn('5'), it.end('a', '5.1', 'New')],
    ['Old', 'New'],
  ],
  ['another number used again', (it) => [it.end('a', 51, 'Old'), it.forgetTurn('5'), it.end('a', 51, 'Old')], ['Old']],
])('a reply off screen: %s', ([, happens, entries]) => {
  const { books, stored } = stage()
  happens(books)
  expect(stored()).toEqual(entries)
})

test('the oldest reply gives way when the books are full', () => {
  const { books } = stage(2)
  for (const turn of [1, 2, 3]) two(books, turn)
  expect([1, 2, 3].map((turn) => books.end('a', turn))).toEqual([false, true, true])
})
