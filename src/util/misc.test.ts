import { expect, test } from 'vitest'
import { detectProvFromKey, trimSet } from './misc'

test('trimSet keeps the newest members', () => {
  const seen = new Set([1, 2, 3, 4, 5])
  trimSet(seen, 2)
  expect([...seen]).toEqual([4, 5])
})

const PROVIDERS = [null, { id: 'bare' }, { id: 'long', keyPrefix: 'sk-a' }, { id: 'short', keyPrefix: 'sk-' }]

test.each([
  ['sk-abc', PROVIDERS, 'long'],
  ['sk-xyz', PROVIDERS, 'short'],
  [' sk-abc', PROVIDERS, ''],
  ['sk-abc', undefined, ''],
])('the key "%s" names its provider', (key, providers, id) => {
  expect(detectProvFromKey(key, providers)).toBe(id)
})
