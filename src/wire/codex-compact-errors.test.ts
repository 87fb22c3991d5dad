import { expect, it } from 'vitest'
import { CODEX_COMPACT_EN, codexCompactError, codexCompactErrorKey } from './codex-compact-errors'

it.each([
  [
    'codex_compact_start_failed',
    "cost $& and $'",
    "cost $& and $'",
    "Codex native compaction could not start: cost $& and $'",
  ],
  ['codex_compact_start_failed', 7, '', 'Codex native compaction could not start: '],
  ['codex_compact_needs_session', 'why', 'why', CODEX_COMPACT_EN.codex_compact_needs_session],
])('words %s with the detail %j', (code, given, detail, message) => {
  expect(codexCompactError(code, given)).toEqual({ code, detail, message })
  expect(codexCompactErrorKey(code)).toBe(`codexCompact.${code}`)
})

it.each(['other', 'constructor', undefined])('knows no code %s', (code) => {
  expect([codexCompactError(code), codexCompactErrorKey(code)]).toEqual([null, null])
})
