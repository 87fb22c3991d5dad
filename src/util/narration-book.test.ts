import { expect, test } from 'vitest'
import { type Book, claim, covers, grow, seal, sweep } from './narration-book'

function written(...texts: string[]): Book {
  const book: Book = { segments: [], since: 0, cold: true }
  for (const text of texts) {
    grow(book, text, 0, 7, 1000)
    seal(book, 7, 1000)
  }
  return book
}
const alive = (book: Book, job: number, now: number) => sweep(book, job, now).map(({ segment }) => segment.text)

test.each([
  ['other spacing and marks', 'Tests **pass**.', false, '# Tests\u00a0pass. More', true],
  ['other words', 'Tests pass.', false, 'The tests pass.', false],
  ['the middle of a message that we joined late', 'sts pass', true, 'The tests pass.', true],
  ['… but not three letters of it', 'sts', true, 'The tests pass.', false],
  ['… unless they are its end', 's.', true, 'The tests pass.', true],
  ['a long message that was clipped', 'x'.repeat(2000), false, `${'x'.repeat(1950)}…`, true],
  ['a short one that just trails off', 'Well then', false, 'Well…', false],
  ['nothing but marks', '**', false, 'Anything', false],
])('a message covers a segment: %s', (_, text, headless, message, covered) => {
  expect(covers(message, { text, headless, at: 0, sealedAt: 1, t0: 0, gone: false, job: 0 })).toBe(covered)
})

test('what never lands goes after five seconds, but the running job’s last words wait for its end', () => {
  const book = written('one', 'two')
  expect([alive(book, 7, 5999), alive(book, 7, 6000), alive(book, 0, 6000), alive(book, 7, 6000)]).toEqual([
    ['one', 'two'],
    ['two'],
    [],
    [],
  ])
})

test('an open segment cannot be claimed, goes when it stalls, and shows again when it goes on', () => {
  const book = written()
  grow(book, 'one', 0, 0, 1000)
  expect([claim(book, () => true), alive(book, 0, 6000)]).toEqual([undefined, []])
  grow(book, ' more', 0, 0, 7000)
  expect(alive(book, 0, 7000)).toEqual(['one more'])
})

test.each([
  ['its latest words came first', ['the old', 'I read the old', ' form'], 'I read the old form'],
  ['it is told twice', ['I read the old', 'I read the old'], 'I read the old'],
  ['nothing is told again', ['I', '’ll look at the Index', ' first'], 'I’ll look at the Index first'],
  ['it begins with a word twice', ['Very', ' very', ' good'], 'Very very good'],
])('a passage that one comes back to stands once: %s', (_, deltas, shown) => {
  const book: Book = { segments: [], since: 0, cold: true }
  for (const delta of deltas) grow(book, delta, 0, 0, 1000)
  expect(alive(book, 0, 1000)).toEqual([shown])
})

test('words of the view before, which come late, are not told twice', () => {
  const book = written()
  seal(book, 0, 1000)
  for (const delta of ['I read', 'I read', 'I read the old', ' form']) grow(book, delta, 0, 0, 1000)
  expect(alive(book, 0, 1000)).toEqual(['I read the old form'])
})

test('a book keeps six segments of 4,000 characters, and only its very first may lack a beginning', () => {
  expect(written('a', 'b').segments.map(({ headless }) => headless)).toEqual([true, false])
  expect(alive(written(...'abcdef', 'x'.repeat(5000)), 7, 1000)).toEqual([...'bcdef', 'x'.repeat(4000)])
})
