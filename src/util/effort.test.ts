import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Down, Up } from '@/wire/types'
import {
  applyServerEffort,
  type EffortDeps,
  effortPending,
  initEffort,
  nextEffort,
  setEffort,
  shownEffort,
  supportedEfforts,
  syncAssistantEffort,
} from './effort'
import { bumpIdentityGeneration } from './identity'
import { runWipeStep, WIPE_STEPS } from './wipe'

const RECORD = { supported: ['low', 'high'], default: 'low', choice: 'auto', revision: 3 }
const CHANGED = { ...RECORD, choice: 'high', revision: 4 }
const RECEIPT = { effortOk: true, effortChoice: 'high', effortRevision: 4, assistantEffort: CHANGED }

let thread: string
let caps: ReturnType<EffortDeps['getEffortCaps']>
let accepts: boolean
let sent: Up<'set_mode'>[]
let toasts: string[]

beforeEach(() => {
  vi.useFakeTimers()
  ;[thread, caps, accepts, sent, toasts] = ['agent:a', null, true, [], []]
  initEffort({
    getActiveBrain: () => thread,
    getEffortCaps: () => caps,
    sendControl: async (frame) => sent.push(frame) > 0 && accepts,
    tellIfLost: () => {},
    renderMode: () => {},
    toast: (text) => toasts.push(text),
  })
  wipe()
})
afterEach(() => void vi.useRealTimers())

function wipe(): void {
  bumpIdentityGeneration()
  WIPE_STEPS.forEach(runWipeStep)
}

function askAssistant(): Promise<void> {
  thread = 'assistant'
  syncAssistantEffort(RECORD)
  return setEffort('high')
}

function answer(fields: Partial<Down<'mode'>>): void {
  applyServerEffort({ type: 'mode', brain: 'assistant', reqId: sent.at(-1)?.reqId, ...fields })
}

test('an agent without a list cycles through three levels, in words that an older cloud knows too', async () => {
  for (const _ of [1, 2, 3]) await setEffort(nextEffort())
  expect(sent.map(({ level, mode }) => `${level} ${mode}`)).toEqual(['high chat', 'ultra ultra', 'low chat'])
})

test('only what the engine offers is shown or sent', async () => {
  caps = { supported: ['turbo', 'medium', 'max'], default: 'turbo' }
  expect([supportedEfforts(), shownEffort()]).toEqual([['medium', 'max'], 'medium'])
  await setEffort('high')
  expect(sent).toMatchObject([{ level: 'medium' }])
})

test('a pick that the line does not take changes nothing', async () => {
  accepts = false
  await setEffort('high')
  expect([shownEffort(), toasts]).toEqual(['low', []])
})

test('each thread keeps its own depth, whichever is open when the word comes', async () => {
  const picking = setEffort('ultra')
  thread = 'agent:b'
  await picking
  applyServerEffort({ type: 'mode', brain: 'agent:c', level: 'high' })
  const levels = ['a', 'b', 'c'].map((id) => {
    thread = `agent:${id}`
    return shownEffort()
  })
  expect(levels).toEqual(['ultra', 'low', 'high'])
})

test.each<[string, Partial<Down<'mode'>>, number, string, string]>([
  ['its receipt', RECEIPT, 0, 'high', 'Thinking depth · Deep thinking'],
  ['a refusal', { effortOk: false }, 0, 'auto', 'Not changed'],
  ['the receipt of another request', { ...RECEIPT, reqId: 'other' }, 8000, 'auto', 'Not changed'],
  ['a receipt for another choice', { ...RECEIPT, effortChoice: 'low' }, 8000, 'auto', 'Not changed'],
  [
    'an old revision',
    { ...RECEIPT, effortRevision: 3, assistantEffort: { ...CHANGED, revision: 3 } },
    8000,
    'auto',
    'Not changed',
  ],
  ['the new record, but no receipt', { reqId: undefined, assistantEffort: CHANGED }, 8000, 'high', 'Not changed'],
])("the cloud assistant's pick, answered by %s", async (_, fields, waitsMs, level, toast) => {
  const asked = askAssistant()
  expect(shownEffort()).toBe('auto')
  answer(fields)
  if (waitsMs) await vi.advanceTimersByTimeAsync(waitsMs - 1)
  expect(effortPending()).toBe(waitsMs > 0)
  await vi.advanceTimersByTimeAsync(1)
  await asked
  expect([shownEffort(), toasts, effortPending()]).toEqual([level, [toast], false])
})

test.each([
  [{ ...CHANGED, revision: 2 }, 'auto'],
  [{ ...CHANGED, revision: 3 }, 'auto'],
  [CHANGED, 'high'],
  [{ ...CHANGED, supported: ['high', 'high'], default: 'high' }, ''],
  [{ ...CHANGED, actual: 'max' }, ''],
  [undefined, ''],
])('after the record %j the choice is "%s"', (record, choice) => {
  thread = 'assistant'
  syncAssistantEffort(RECORD)
  syncAssistantEffort(record)
  expect(shownEffort()).toBe(choice)
})

test('the next person hears nothing of a request, and starts at their own revision', async () => {
  const asked = askAssistant()
  wipe()
  await asked
  expect([toasts, syncAssistantEffort({ ...RECORD, revision: 0 })]).toEqual([[], true])
})
