import { expect, test } from 'vitest'
import { brainOf } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { clearUnseen, freshReplyThreads, isUnseen, markUnseen, resetUnseen, unseenNoticeOnly } from './unseen'

const before: HistEntry[] = [
  { r: 'cc', seq: 130, ts: 1000 },
  { r: 'me', brain: 'agent:local', ts: 1000 },
]
const outcome = { seq: 140, kind: 'notice', pushWhat: 'done' } as const

test.each<[Partial<HistEntry>[], string[], string[]]>([
  [[{ seq: 120, ts: 2000 }], [], []],
  [[{ seq: 131, ts: 1, brain: 'assistant' }], ['assistant'], []],
  [[{ ts: 1001 }], ['assistant'], []],
  [[{ seq: 500, ts: 999, brain: 'agent:local' }], [], []],
  [[{ seq: 1, brain: 'agent:new' }], ['agent:new'], []],
  [[{ seq: 140, interim: 1 }], [], []],
  [[{ seq: 140, r: 'me' }], [], []],
  [[{ seq: 140, text: '', work: { steps: [{ t: 'Read' }] } }], [], []],
  [[{ seq: 140, kind: 'notice' }], [], []],
  [[outcome], ['assistant'], ['assistant']],
  [[outcome, { seq: 141 }], ['assistant'], []],
])('%j is news for %j, a mere notice for %j', (landed, threads, notices) => {
  const noticeOnly = new Set<string>()
  const entries = landed.map((entry): HistEntry => ({ r: 'cc', ...entry }))
  expect([freshReplyThreads(before, entries, brainOf, noticeOnly), [...noticeOnly]]).toEqual([threads, notices])
  expect(freshReplyThreads([], entries, brainOf)).toEqual([])
})

test('a mark rises from notice to reply, never falls, and is stored until it is cleared', () => {
  expect([markUnseen('assistant', true), unseenNoticeOnly('assistant')]).toEqual([true, true])
  expect([markUnseen('assistant'), markUnseen('assistant', true)]).toEqual([true, false])
  markUnseen('agent:x', true)
  expect([clearUnseen('agent:x'), clearUnseen('constructor')]).toEqual([true, false])
  expect(localStorage.getItem('ew_unseen')).toBe('{"assistant":1}')
  resetUnseen()
  expect([isUnseen('assistant'), localStorage.getItem('ew_unseen')]).toEqual([false, null])
})
