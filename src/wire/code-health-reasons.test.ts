import { expect, it } from 'vitest'
import { codeHealthReasonArgs, codeHealthReasonCode, codeHealthReasonEnglish } from './code-health-reasons'

it('knows only its own codes', () => {
  expect(codeHealthReasonCode('timeout')).toBe('timeout')
  for (const code of ['Timeout', 'toString', ['timeout'], 7]) expect(codeHealthReasonCode(code)).toBeUndefined()
})

it.each<[string, unknown, unknown]>([
  ['timeout', { ms: 2.5 }, { ms: 3 }],
  ['timeout', { ms: '2.4' }, { ms: 2 }],
  ['timeout', { ms: 0 }, { ms: 0 }],
  ['timeout', { ms: 300, max: 5 }, { ms: 300 }],
  ['timeout', [300], undefined],
  ['timeout', null, undefined],
  ['no_workdir', { ms: 300 }, undefined],
  ['constructor', { ms: 300 }, undefined],
])('keeps for %s of %j: %j', (code, raw, kept) => {
  expect(codeHealthReasonArgs(code, raw)).toEqual(kept)
})

it.each([[null], [false], [true], [''], [' '], [[]], [[5]], ['soon'], [-1], [Infinity], [undefined]])(
  'makes no number of %j',
  (ms) => {
    expect(codeHealthReasonArgs('timeout', { ms })).toBeUndefined()
    expect(codeHealthReasonEnglish('timeout', { ms })).toContain('the {ms} ms')
  },
)

it('fills the English sentence', () => {
  expect(codeHealthReasonEnglish('too_many_files', { max: 200 })).toBe(
    'Too many code files (over 200); skipped rather than check half',
  )
  expect(codeHealthReasonEnglish('timeout', { ms: 0 })).toContain('the 0 ms')
  expect(codeHealthReasonEnglish('unheard_of')).toBe('')
})
