import { expect, test } from 'vitest'
import type { HistEntry } from './hist-entry'
import { landedVoices } from './landed-voices'

const voice = { brain: 'assistant', at: 100_000, durSec: 5.2 }
const entry = (more: Partial<HistEntry> = {}): HistEntry => ({
  r: 'me',
  kind: 'voice',
  ts: 103_000,
  durSec: 5.2,
  ...more,
})

test.each<[Partial<HistEntry>, boolean]>([
  [{ brain: 'assistant' }, true],
  [{ ts: 70_000 }, true],
  [{ ts: 400_000 }, true],
  [{ ts: 69_999 }, false],
  [{ ts: 400_001 }, false],
  [{ durSec: 5.3 }, false],
  [{ durSec: undefined }, false],
  [{ brain: 'agent:nova' }, false],
  [{ cmid: 'c_another' }, false],
  [{ r: 'cc' }, false],
])('an entry with %o is the message: %s', (more, is) => {
  expect(landedVoices([voice], [entry(more)])).toHaveLength(Number(is))
})

test('of two alike, both have arrived or neither is said to', () => {
  const twins = [voice, { ...voice }]
  expect(landedVoices(twins, [entry()])).toEqual([])
  expect(landedVoices(twins, [entry(), entry()])).toEqual(twins)
})
