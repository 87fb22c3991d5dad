/*
 * Checks how a finished turn's frame becomes a record, with odd or missing fields included.
 */
import { expect, test } from 'vitest'
import { terminalRecord } from './terminal-record'

// Each record names just the fields under test, as toMatchObject ignores the others; an artifacts
// list must still match in length, which shows that nameless entries are gone.
test.each([
  [{}, { ok: true, metrics: { turns: null } }],
  [
    { ok: false, cancelled: true, reason: 'stopped' },
    { ok: true, reason: '' },
  ],
  [
    { ok: false, reason: 'x'.repeat(200), turns: '3', costUsd: 0 },
    { reason: 'x'.repeat(120), metrics: { turns: null, costUsd: 0 } },
  ],
  [
    {
      artifacts: [
        { name: 'a', url: 'javascript:1' },
        { url: 'https://a.test' },
        7,
        { name: 'b', url: 'HTTP://b.test' },
      ],
    },
    {
      artifacts: [
        { name: 'a', url: '' },
        { name: 'b', url: 'HTTP://b.test' },
      ],
    },
  ],
])('the record of %j', (frame, record) => {
  expect(terminalRecord(frame, 1)).toMatchObject(record)
})
