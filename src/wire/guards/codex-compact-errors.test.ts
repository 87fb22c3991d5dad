import { expect, it } from 'vitest'
import { CODEX_COMPACT_EN, codexCompactError, codexCompactErrorKey } from './codex-compact-errors'
import { codexTurnNoMessage } from './codex-turn-errors'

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

it("a turn's failure without words has a code of its own, which is none of these", () => {
  const { code, detail } = codexTurnNoMessage()
  expect([code, detail, codexCompactErrorKey(code)]).toEqual(['codex_turn_no_message', '', null])
})
