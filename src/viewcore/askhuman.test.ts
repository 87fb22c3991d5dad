/*
 * Checks how an agent's question is cleaned and cut into lines, when it may be shown, and how
 * strictly its kind and its answer are read.
 */
import { expect, test } from 'vitest'
import { losesLines, ViewAskHuman } from './askhuman'

// The fourth case ends in a line break, which makes a fifth, blank part: `truncated` is true
// though no words are lost.
test.each<[string, string[], { truncated: boolean; lost: boolean }]>([
  [' \t\n\u200b\n', [], { truncated: false, lost: false }],
  ['rm\u202e \t -rf\r\na\rb', ['rm -rf', 'ab'], { truncated: false, lost: false }],
  ['x'.repeat(300), [`${'x'.repeat(240)}…`], { truncated: false, lost: false }],
  ['1\n2\n3\n4\n', ['1', '2', '3', '4'], { truncated: true, lost: false }],
  ['1\n2\n\n3\n4\n5', ['1', '2', '3', '4'], { truncated: true, lost: true }],
])('question %# is cleaned and cut, and changed in no other way', (question, lines, { truncated, lost }) => {
  expect(ViewAskHuman.parse(question)).toEqual({ lines, truncated, empty: lines.length === 0 })
  expect(losesLines(question)).toBe(lost)
})

test('a question needs a handle and words', () => {
  // The handle 0 is valid, because it is tested as the text "0" and not for truthiness.
  const asks = [{ reqId: 0, question: 'May I?' }, { question: 'May I?' }, { reqId: 'a', question: ' ' }, null]
  expect(asks.map(ViewAskHuman.usable)).toEqual([true, false, false, false])
})

test('only the exact word hands over, and only true allows', () => {
  expect(['handoff', 'HANDOFF', ['handoff']].map((kind) => ViewAskHuman.kindOf({ kind }))).toEqual(['handoff', '', ''])
  expect([true, 'true', 1].map((allow) => ViewAskHuman.decisionFrame('a', allow).allow)).toEqual([true, false, false])
})
