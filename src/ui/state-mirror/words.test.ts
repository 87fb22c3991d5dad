import { expect, test } from 'vitest'
import { codeHealthLine, fmtAge, stepDur, stepsText } from './words'

const MINUTE_MS = 60_000
const NOW = 1e12

test.each([
  [{ scannedFiles: 4 }, undefined],
  [{ ran: true }, undefined],
  [{ ran: true, scannedFiles: 4 }, 'Touched 4 files'],
  [{ ran: true, oversized: [] }, 'none oversized'],
  [{ ran: true, oversized: [{}, {}], worst: { path: 'a.ts' } }, '2 oversized files'],
  [
    { ran: true, oversized: [{}], limit: 400, worst: { path: 'a.ts', lines: 612 } },
    '1 over 400 lines(a.ts, 612 lines)',
  ],
  [
    { ran: false, reasonCode: 'timeout', reasonArgs: { ms: 30_000 } },
    "Couldn't check this time: Didn't finish within the 30000 ms check budget; no partial result",
  ],
  [{ ran: false, reasonCode: 'timeout', reason: 'slow' }, "Couldn't check this time: slow"],
  [{ ran: false, reasonCode: 'timeout' }, "Couldn't check this time"],
])('the health of %j', (report, text) => {
  expect(codeHealthLine(report)?.text).toBe(text)
})

test.each([
  [-5, 'just now'],
  [59, '59 min ago'],
  [24 * 60 - 1, '23 h ago'],
  [49 * 60, '2 d ago'],
])('%d minutes are "%s"', (minutes, text) => {
  expect(fmtAge(NOW - minutes * MINUTE_MS, NOW)).toBe(text)
})

test('what was not read is not 0', () => {
  expect([stepsText(undefined, 5), stepsText(0, 3)]).toEqual(['Step count unavailable', '0/3 steps done'])
  const startedAt = NOW - 120 * MINUTE_MS
  expect(['running', 'failed'].map((status) => stepDur({ status, startedAt }, NOW))).toEqual(['Elapsed 2:00:00', ''])
})
