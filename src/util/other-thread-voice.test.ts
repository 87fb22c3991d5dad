/*
 * Plays the life of spoken replies against an in-memory history and compares the entries that come
 * out. Each case drives the books through chunk, end, adopt, take or forgetTurn; these reach the
 * history through the two callbacks that the stage supplies. An entry is compared as one string,
 * its text followed by its addresses.
 */
import { expect, test } from 'vitest'
import type { HistEntry } from './hist-entry'
import { createOtherThreadVoice, type OtherThreadVoice } from './other-thread-voice'

function stage(cap?: number) {
  const hist: HistEntry[] = []
  // Finds an entry by its first address, as the anchor demands, and overwrites it in place. With
  // no match it returns false, and the books then push a new entry.
  function patch(_: string, anchor: string, urls: string[], text: string): boolean {
    const entry = hist.find((one) => one.urls?.[0] === anchor)
    return !!entry && !!Object.assign(entry, { urls, text })
  }
  // The new length of the array is above 0, so this history never refuses an entry as already
  // known.
  const books = createOtherThreadVoice({ pushHist: (entry) => hist.push(entry) > 0, patch, cap })
  return { books, hist, stored: () => hist.map(({ text, urls = [] }) => [text, ...urls].join(' ')) }
}

const two = (books: OtherThreadVoice, turn: number | string = 5) => {
  books.chunk('a', turn, 'u1', 'Hel')
  books.chunk('a', turn, 'u2', 'lo')
}

const left = (books: OtherThreadVoice, text: string, ...urls: string[]) =>
  books.adopt('a', 5, { urls, text, heardSec: 0 })

// The cases that start with `left` store no entry beforehand, so patch fails and the reply is
// pushed whole. " No. No!" begins with a space and is therefore appended to "No."; "Hello" has no
// such space and contains "lo", so it replaces it. Forgetting turn 5 frees 5.1 for a new reply but
// leaves 51 ended.
test.for<[string, (books: OtherThreadVoice) => unknown, string[]]>([
  ['ended twice', (it) => [two(it), it.end('a', 5, 'Hello!'), it.end('a', 5, 'Hello!')], ['Hello! u1 u2']],
  ['ended without words', (it) => [two(it), it.end('a', 5)], ['Hello u1 u2']],
  ['told twice', (it) => [two(it), two(it), it.end('a', 5)], ['Hello u1 u2']],
  ['words only', (it) => [it.end('a', 5, 'Hi'), it.end('a', 6, '  ')], ['Hi']],
  ['a filler', (it) => [two(it, 'flr1'), it.end('a', 'flr1', 'Hello')], []],
  ['left, and ended by an echo', (it) => [left(it, 'No.', 'u1'), it.end('a', 5, ' No. No!')], ['No. No. No! u1']],
  ['left, its beginning lost', (it) => [left(it, 'lo', 'u2'), it.end('a', 5, 'Hello')], ['Hello u2']],
  ['left, its entry gone', (it) => [left(it, 'Oh ', 'u0'), two(it), it.end('a', 5)], ['Oh Hello u0 u1 u2']],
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

test('who walks in takes over what was said, and the books keep nothing of it', () => {
  const { books } = stage()
  two(books)
  expect(books.holds('a', 5)).toBe(true)
  expect(books.take('a', 5)).toMatchObject({ urls: ['u1', 'u2'], text: 'Hello' })
  expect(books.holds('a', 5)).toBe(false)
})

test('the oldest reply gives way when the books are full', () => {
  const { books } = stage(2)
  // With room for two, the third reply pushes out the first, whose end then finds neither words
  // nor sound and returns false.
  for (const turn of [1, 2, 3]) two(books, turn)
  expect([1, 2, 3].map((turn) => books.end('a', turn))).toEqual([false, true, true])
})
