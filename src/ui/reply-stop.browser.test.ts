import { beforeEach, expect, test, vi } from 'vitest'
import { admitReplyFrame } from '@/util/stopped-turns'
import { runWipeStep } from '@/util/wipe'
import type { DownName } from '@/wire/types'
import { h } from './dom'
import { initReplyStop, syncSendMode } from './reply-stop'

const send = vi.fn(async () => true)
const sendLine = vi.fn()
const loginBlocked = vi.fn(() => false)
let ta: HTMLTextAreaElement
let key: HTMLElement

beforeEach(() => {
  vi.resetAllMocks()
  runWipeStep('turns and delivery ledger')
  ta = h('textarea')
  key = h('button', { onclick: sendLine })
  const no = () => false
  const running = { brain: () => 'assistant', replying: () => true, turns: () => ['17', '18'] }
  initReplyStop({ ta, sendBtn: key, send, loginBlocked, editing: no, staged: no, stopSound: no, ...running })
  syncSendMode()
})

test.each([
  [' \n', 'Stop', 1, 0],
  ['a', 'Send', 0, 1],
])('with %j in the composer the key is %s', (text, name, stops, sends) => {
  ta.value = text
  ta.dispatchEvent(new Event('input'))
  key.click()
  expect([key.ariaLabel, send.mock.calls.length, sendLine.mock.calls.length]).toEqual([name, stops, sends])
})

test.each<[DownName, { turn?: number | string; brain?: string }, boolean]>([
  ['cctext', { turn: 17, brain: 'assistant' }, false],
  ['voice_chunk', { turn: '18.2' }, false],
  ['cctext', { turn: 1 }, true],
  ['cctext', { turn: 17, brain: 'agent:x' }, true],
  ['cctext', {}, true],
  ['file', { turn: 17 }, true],
  ['reply_end', { turn: 17 }, true],
])('after a stop, %s %j is admitted: %s', (type, fields, admitted) => {
  key.click()
  expect(admitReplyFrame({ type, ...fields }, 'assistant')).toBe(admitted)
})

test('a new turn under a stopped number speaks again; a later segment of the stopped turn does not', () => {
  key.click()
  for (const turn of [17, '18.1']) admitReplyFrame({ type: 'reply_start', turn }, 'assistant')
  expect([17, 18].map((turn) => admitReplyFrame({ type: 'cctext', turn }, 'assistant'))).toEqual([true, false])
})

test('signed out, nothing is stopped or sent', () => {
  loginBlocked.mockReturnValue(true)
  key.click()
  expect([send.mock.calls, admitReplyFrame({ type: 'cctext', turn: 17 }, 'assistant')]).toEqual([[], true])
})
