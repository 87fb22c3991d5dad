import { expect, test } from 'vitest'
import type { HistEntry } from '@/util/hist-entry'
import { entrySig } from './signature'

const confirm = (entry: HistEntry) => delete Object.assign(entry, { seq: 7, ts: 2, rid: 'r7' }).pend

test.each<[string, Partial<HistEntry>, (entry: HistEntry) => unknown, boolean]>([
  ['a new text', {}, (entry) => Object.assign(entry, { text: 'Other' }), true],
  ['a new field', {}, (entry) => Object.assign(entry, { fail: 1 }), true],
  ['one field for another', { wait: 1 }, (entry) => delete Object.assign(entry, { fail: 1 }).wait, true],
  ['a change inside a list', { urls: ['/a'] }, (entry) => entry.urls?.push('/b'), true],
  ['the acknowledgement', {}, (entry) => Object.assign(entry, { delivered: 1 }), false],
  ['the number of a plain message', { kind: 'text', ts: 1, pend: 1 }, confirm, false],
  ['the number of a marked one', { kind: 'text', ts: 1, pend: 1, fail: 1 }, confirm, true],
])('an entry that was signed before, after %s', (_, fields, change, differs) => {
  const entry: HistEntry = { r: 'cc', text: 'Hello', ...fields }
  const before = entrySig(entry, 'en')
  change(entry)
  const after = entrySig(entry, 'en')
  expect(after !== before).toBe(differs)
  expect(entrySig(entry, 'es')).not.toBe(after)
})
