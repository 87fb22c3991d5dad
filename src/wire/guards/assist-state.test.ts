import { expect, test } from 'vitest'
import { deriveAssistState, isAssistState } from './assist-state'

test.each([
  [null, undefined],
  [{}, undefined],
  [{ speaking: true, readingAct: true, replyStarted: true }, 'speaking'],
  [{ readingAct: true, replyStarted: true }, 'reading'],
  [{ replyStarted: true, micSpeech: true }, 'thinking'],
  [{ replyStarted: true, hasReplyText: true }, undefined],
  [{ replyStarted: true, hasReplyText: true, micSpeech: true }, 'listening'],
])('%j is %s', (signals, state) => {
  expect(deriveAssistState(signals)).toBe(state)
})

test('only the exact names are states', () => {
  expect(['idle', 'Idle', '', 1].map(isAssistState)).toEqual([true, false, false, false])
})
