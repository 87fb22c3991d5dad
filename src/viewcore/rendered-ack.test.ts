/*
 * Runs a table of partial history entries through the acknowledgement rule, giving the shown
 * addresses once as an array and once as a Set, because both forms must agree.
 */
import { expect, test } from 'vitest'
import type { HistEntry } from '@/util/hist-entry'
import { shouldAckEntry } from './rendered-ack'

test.for<[Partial<HistEntry>, string[] | undefined, boolean]>([
  [{ kind: 'text', url: '/a' }, [], true],
  [{ kind: 'voice', urls: ['/a'] }, [], true],
  [{ kind: 'image' }, [], true],
  [{ kind: 'image', url: '/a' }, undefined, true],
  [{ kind: 'image', url: '/a' }, ['/b'], false],
  [{ url: '/a' }, [], false],
  [{ kind: 'video', url: '/a', urls: ['/b'] }, ['/b'], true],
])('%j with %j shown: %s', ([fields, shown, acknowledged]) => {
  const entry: HistEntry = { r: 'cc', ...fields }
  expect(shouldAckEntry(entry, shown)).toBe(acknowledged)
  // The `&&` keeps undefined as it is; `new Set(undefined)` would be an empty set, which holds
  // media back.
  expect(shouldAckEntry(entry, shown && new Set(shown))).toBe(acknowledged)
})
