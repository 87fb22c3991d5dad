/*
 * Drives the model switch in a document against a fake socket: a test opens the chip's menu, feeds
 * it server answers, and reads back the chip, the menu, the toast and the pending flag. The switch
 * is mounted once, because mountModelSwitch does nothing on a second call, so its module state
 * outlives a test and is wiped before the next. `stored` plays the saved model, and `socket` shows
 * which requests went out. Time is moved by hand.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import { runWipeStep } from '@/util/wipe'
import type { Down } from '@/wire/types'
import { type FakeSocket, openLine, useFakeLine } from '../../tests/support/fake-line'
import { byId, h } from './dom'
import {
  applyServerModelResult,
  applyServerModels,
  followStoredModel,
  initModelPick,
  modelPickPending,
  mountModelSwitch,
  renderChip,
  requestModels,
  resetForBrain,
} from './modelpick'
import { initNotify } from './notify'

/**
 * Small stands before Big, and Gone is set up but not available, so sorting and filtering both
 * show in the rows.
 */
const ITEMS = [
  { id: 'small', name: 'Small', available: true, configured: false },
  { id: 'gone', name: 'Gone', available: false, configured: true },
  { id: 'big', name: 'Big', available: true, configured: true },
]

let stored: string
let socket: FakeSocket

useFakeLine()
beforeAll(() => {
  document.body.append(h('footer', null, h('div', { class: 'compose' })), h('div', { id: 'toast' }))
  initNotify(byId('toast'), null)
  initModelPick({
    getSelectedModel: () => stored,
    getDefaultModel: () => 'big',
    applies: () => true,
    onChange: renderChip,
  })
  mountModelSwitch()
})
beforeEach(async () => {
  stored = ''
  socket = await openLine()
  setActiveBrain('agent:a')
  // The picker's wipe closes a menu that the last test left open. The chip toggles, so without
  // this the tap below would close that menu instead of asking for a list.
  for (const step of ['watchdogs and notices', 'model picker'] as const) runWipeStep(step)
  await tap('#modelchip')
})

const chip = () => byId('modelchip').textContent
const stateLine = () => document.querySelector('#modelmenu [role="status"] p')?.textContent
const rows = () => [...document.querySelectorAll('#modelmenu .mdlrow')].map((row) => row.textContent)

/**
 * Awaiting it also lets the promises run that the click set off. A selector that finds nothing
 * raises no error, so a missing row shows only in what the test expects afterwards.
 */
async function tap(selector: string): Promise<void> {
  document.querySelector<HTMLElement>(selector)?.click()
  await vi.advanceTimersByTimeAsync(0)
}

/**
 * Answers the latest list_models request, whose reqId is read at the moment of the call. `fields`
 * come last and can replace anything.
 */
function models(fields: Partial<Down<'models'>>): void {
  applyServerModels({
    type: 'models',
    items: [],
    reqId: String(socket.framesOf('list_models').at(-1)?.reqId),
    ...fields,
  })
}

function result(fields: Partial<Down<'set_model_result'>>): void {
  applyServerModelResult({ type: 'set_model_result', brain: 'agent:a', modelId: 'small', ok: true, ...fields })
}

async function pickSmall(): Promise<void> {
  models({ items: ITEMS })
  await tap('[data-key="=small"]')
}

test('the menu lists what can be chosen, what is set up first, and a selection that is not listed', () => {
  stored = 'own'
  models({ items: ITEMS })
  expect(rows()).toEqual(['Default · Big', 'ownin use', 'Bigset up', 'Small'])
})

test.each<[Partial<Down<'models'>>, string]>([
  [{ status: 'offline' }, 'This computer is offline'],
  [{ status: 'fresh' }, 'No models detected — type one below'],
  [{ loading: true }, 'Detecting available models…'],
  [{ items: ITEMS, agentId: 'b' }, 'Detecting available models…'],
])('after %j it says "%s"', (answer, line) => {
  models(answer)
  expect(stateLine()).toBe(line)
})

test('a list that does not come is given up, however often it is promised, and can be asked for again', async () => {
  await vi.advanceTimersByTimeAsync(22_000)
  expect(stateLine()).toContain("hasn't sent")
  await tap('#mdlretrygo')
  // The promises come 0, 2, 4 and 6 seconds after the retry. At 8 the wait is over, although the
  // last promise is only 2 seconds old.
  for (const _ of [1, 2, 3, 4]) {
    models({ loading: true })
    expect(stateLine()).toContain('Detecting')
    await vi.advanceTimersByTimeAsync(2000)
  }
  expect(stateLine()).toContain("hasn't sent")
  // A late list is still taken. The two requests are the opening tap's and the retry's.
  models({ items: ITEMS })
  expect([stateLine(), socket.framesOf('list_models').length]).toEqual([undefined, 2])
})

// In the second case `ok` is true, but big is in force where small was asked for, so it counts as
// a failure. The fourth names another model and the fifth another brain: both leave the pick
// pending, though the fourth's message is still shown.
test.each<[Partial<Down<'set_model_result'>>, string, string, boolean]>([
  [{ actualModel: 'small' }, '🧠 Small', 'Switched to Small (next turn)', false],
  [{ actualModel: 'big' }, '🧠 Default · Big', "Couldn't switch — try another", false],
  [{ ok: false, reason: 'agent_rejected' }, '🧠 Default · Big', 'The agent rejected that model', false],
  [{ ok: false, modelId: 'other', message: 'No.' }, '🧠 Default · Big', 'No.', true],
  [{ actualModel: 'small', brain: 'agent:b' }, '🧠 Default · Big', '', true],
])('the result %j leaves "%s" and says "%s"', async (fields, label, toast, pending) => {
  await pickSmall()
  result(fields)
  expect([chip(), byId('toast').textContent, modelPickPending()]).toEqual([label, toast, pending])
  expect(byId('modelmenu').hidden).toBe(label === '🧠 Small')
})

test('a confirmation stands until the store agrees; then another device may change it', async () => {
  await pickSmall()
  result({ actualModel: 'small' })
  // An empty store is merely behind and must not undo the confirmed small. Once it has said small,
  // a later big counts, and reads without "Default" because it is stored by its id.
  const labels = ['', 'small', 'big'].map((id) => {
    stored = id
    followStoredModel()
    renderChip()
    return chip()
  })
  expect(labels).toEqual(['🧠 Small', '🧠 Small', '🧠 Big'])
})

test('a pick whose result was lost stops waiting when the store has it', async () => {
  await pickSmall()
  stored = 'small'
  followStoredModel()
  expect(modelPickPending()).toBe(false)
})

test('a pick that nobody answers waits no longer than an answer may take', async () => {
  await pickSmall()
  followStoredModel()
  expect(modelPickPending()).toBe(true)
  await vi.advanceTimersByTimeAsync(22_000)
  followStoredModel()
  expect(modelPickPending()).toBe(false)
})

test('a pick that is still on its way when the thread changes marks nothing there', async () => {
  models({ items: ITEMS })
  // Not awaited yet: the click happens at once, and the reset comes before the promises behind it
  // have run.
  const picking = tap('[data-key="=small"]')
  resetForBrain()
  await picking
  expect([modelPickPending(), byId('modelmenu').hidden]).toEqual([false, true])
})

test('a refusal that comes after the thread was left is told, with its name', async () => {
  await pickSmall()
  setActiveBrain('agent:b')
  resetForBrain()
  result({ ok: false, reason: 'agent_rejected' })
  expect(byId('toast').textContent).toBe('computer · The agent rejected that model')
})

test('a list whose answer was lost is asked for again, each time later', async () => {
  resetForBrain()
  const asked = () => socket.framesOf('list_models').filter(({ refresh }) => !refresh).length
  const askedAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    await requestModels()
    return asked()
  }
  // The entries are awaited in turn, so the clock stands at 0, 21, 22 and 44 seconds. The second
  // request goes out at 22, but another 22 seconds are not enough for a third.
  expect([await askedAfter(0), await askedAfter(21_000), await askedAfter(1000), await askedAfter(22_000)]).toEqual([
    1, 1, 2, 2,
  ])
  models({ items: ITEMS })
  expect(await askedAfter(100_000)).toBe(2)
})
