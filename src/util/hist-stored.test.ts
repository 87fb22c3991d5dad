import { expect, test } from 'vitest'
import { entriesIn, type HistEntry } from './hist-entry'
import { storedHist } from './hist-stored'

const entry = (seq: number, length: number): HistEntry => ({ r: 'cc', seq, ts: seq, text: 'x'.repeat(length) })
const stored = (hist: HistEntry[], room: number) => {
  const text = storedHist(hist, room)
  expect(text.length).toBeLessThanOrEqual(room)
  return entriesIn(JSON.parse(text))
}

test('where there is not room for all, the newest end is kept', () => {
  const hist = Array.from({ length: 100 }, (_, at) => entry(at + 1, 100))
  expect(stored(hist, 100_000)).toEqual(hist)
  const part = stored(hist, 6000)
  expect(part.length).toBeGreaterThan(30)
  expect(part).toEqual(hist.slice(-part.length))
})

test('of one very long entry the beginning is kept, and all that came before and after it', () => {
  const steps = [{ t: 'Read', a: 'y'.repeat(9000) }]
  const hist = [entry(1, 10), { ...entry(2, 90_000), work: { steps } }, entry(3, 10)]
  const [first, long, last] = stored(hist, 20_000)
  expect([first, last]).toEqual([hist[0], hist[2]])
  expect(long).toEqual({ ...hist[1], text: long?.text, work: undefined, cut: 1 })
  expect(long?.text?.length).toBeGreaterThan(100)
})

test('what has no number is stored whole or not at all, and crowds out nothing', () => {
  const ours = (length: number): HistEntry => ({ r: 'me', text: 'x'.repeat(length), pend: 1, ts: length })
  const hist = [entry(1, 10), ours(5000), ours(30_000)]
  expect(stored(hist, 20_000)).toEqual(hist.slice(0, 2))
})
