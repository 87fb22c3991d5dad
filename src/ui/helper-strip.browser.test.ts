import { describe, expect, test } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import { frame, NOW, pass, tap, textsOf, world } from '../../tests/support/agent-page'
import { textBubble } from './bubble'
import { h } from './dom'
import * as strip from './helper-strip'
import { helpersOf } from './helper-strip/ledger'
import { patchLog } from './log-patch'

const headRight = h('div')
document.body.append(h('header', null, headRight))
strip.initHelperStrip(headRight)

const task = (hid: string, more?: object) => ({
  agentId: 'atlas',
  hid,
  name: hid,
  kind: 'cmd',
  state: 'running',
  at: NOW,
  ...more,
})
const report = (hid: string, more?: object) => strip.onAgentHelper(frame('agent_helper', task(hid, more)))
const held = () => helpersOf('atlas').map(({ hid, state }) => `${hid} ${state}`)

describe('the ledger', () => {
  test('drops what is malformed or older, and keeps the rest', () => {
    report('a', { kind: 'tool' })
    report('b', { state: 'verifying' })
    report('c', { lanes: [null, { st: 'verifying' }, { st: 'done', i: -1 }], lanesTotal: 'many', phases: 3 })
    report('c', { state: 'done', at: NOW - 1 })
    expect(helpersOf('atlas')).toMatchObject([{ hid: 'c', state: 'running', lanes: [{ i: 0 }], lanesTotal: 1 }])
  })

  test('keeps twenty by dropping what ended first, and never a live one', () => {
    for (let n = 0; n < 20; n++) report(`e${n}`, { state: 'done', endAt: 100 - n })
    report('live')
    expect([held().length, held()[0], held().at(-1)]).toEqual([20, 'live running', 'e18 done'])
    for (let n = 0; n < 20; n++) report(`r${n}`)
    expect(strip.helperLive('atlas').n).toBe(21)
  })

  test('is replaced by a sync, and cut by a new conversation', () => {
    report('gone')
    const items = [task('old', { startAt: 1000 }), task('new', { state: 'queued', startAt: NOW + 1 })]
    strip.onAgentHelpersSync(frame('agent_helpers_sync', { items, at: NOW }))
    expect([strip.helperLive('atlas'), textsOf('.hs-title, .hs-badge')]).toEqual([
      { n: 2, since: 1000 },
      ['2', 'Background tasks · 1 running · 1 queued'],
    ])
    strip.helperTopicCut('agent:atlas')
    expect(held()).toEqual(['new queued'])
  })
})

describe('Stop', () => {
  const cell = () => textsOf('.hs-stop, .hs-h .hs-pill').join()
  const results =
    (...all: string[]) =>
    () => {
      for (const status of all)
        strip.onHelperStopResult(frame('helper_stop_result', { agentId: 'atlas', hid: 'job1', status }))
    }

  test.each<[string, () => unknown, string, number, string]>([
    ['no answer', () => {}, 'Stopping…', 15_000, 'Stop'],
    ['a failure', results('failed'), 'Didn’t stop', 3000, 'Stop'],
    ['a failure after a success', results('stopped', 'rejected'), 'Stopping…', 14_999, 'Stopping…'],
    ['"it had ended"', results('ended'), '', 15_000, ''],
  ])('with %s, for a task whose id the cloud cleans', async (_, answer, first, ms, then) => {
    report('job.1')
    await tap('#helperstrip')
    await tap('.hs-stop')
    answer()
    expect([world.sent, cell()]).toEqual([[{ type: 'helper_stop', agentId: 'atlas', hid: 'job.1' }], first])
    await pass(ms)
    expect([cell(), held()]).toEqual([then, [then ? 'job.1 running' : 'job.1 unknown']])
  })

  test('comes back when the line refuses, leaves the keyboard in the sheet, and needs a connector that can', async () => {
    report('a')
    await tap('#hsbtn')
    world.accepts = false
    document.querySelector<HTMLElement>('.hs-stop')?.focus()
    await tap('.hs-stop')
    expect([cell(), document.activeElement?.role]).toEqual(['Stop', 'dialog'])
    world.atlas.helperStopOk = undefined
    await pass(1000)
    expect(cell()).toBe('Running')
  })
})

describe('the sheet', () => {
  test('moves its clocks by the cloud’s time, and redraws nothing under a selection', async () => {
    report('a', { at: NOW - 180_000, startAt: NOW - 180_000 - 3_599_000 })
    report('b', { at: NOW - 180_000, kind: 'agent', state: 'done', report: '<p>Found it' })
    for (const selector of ['#helperstrip', '.hs-ended', 'button.hs-h']) await tap(selector)
    const [card, said] = document.querySelectorAll('.hs-card:first-child, .hs-said')
    await pass(1000)
    expect([textsOf('.hs-el, .hs-said'), card?.isConnected]).toEqual([['1 h 0 min', '<p>Found it'], true])

    getSelection()?.selectAllChildren(said ?? document)
    report('b', { kind: 'agent', state: 'done', report: 'Later' })
    expect(String(getSelection())).toBe('<p>Found it')
    getSelection()?.empty()
    await pass(1000)
    expect(textsOf('.hs-said')).toEqual(['Later'])
  })

  test('shows an order to an agent with what this device heard of it meanwhile', async () => {
    setActiveBrain('assistant')
    const lane = { st: 'running', l: 'Do it', aid: 'atlas', who: 'Studio', tok: 1200, startAt: NOW }
    report('own', { agentId: 'assistant', kind: 'team' })
    report('order', { agentId: 'assistant', kind: 'agent', lanes: [lane] })
    strip.onLaneLog(frame('task_log', { agentId: 'atlas', text: 'long before', at: NOW - 1001 }))
    await tap('#helperstrip')
    await tap('button.hs-h')
    strip.onLaneTool(
      frame('agent_tool_event', { agentId: 'atlas', label: 'Reading', toolInput: { path: 'secret' }, at: NOW }),
    )
    await pass(1000)
    expect(textsOf('.hs-grp, .hs-nm, .hs-sub, .hs-l-facts, .hs-said, .hs-raw-l, .hs-stop')).toEqual([
      ...['Cloud Assistant’s own · 1', 'own', 'Workflow'],
      ...[
        'Assistants on your computers · 1',
        'Atlas',
        'Studio · Claude Code',
        '1,200 tokens',
        'Do it',
        '21:42:10▸ Reading',
      ],
    ])
  })
})

test('ended tasks leave lines between the messages, which open the sheet at the last of theirs', async () => {
  const items = [10, 20].map((ts) => ({ entry: { r: 'me', ts } as const, sig: '', stamp: '' }))
  patchLog([], items, { draw: ({ ts }) => [textBubble('me', `at ${ts}`)], restamp() {} })
  report('c', { state: 'done', endAt: 15, kind: 'agent', report: 'Mine' })
  report('b', { state: 'failed', endAt: 12 })
  report('a', { state: 'done', endAt: 5 })
  report('no end', { state: 'unknown' })
  expect(textsOf('.hs-endline, .bubble')).toEqual([
    'Background commands completed (1)›',
    'at 10',
    'Background tasks completed (1), failed (1)›',
    'at 20',
  ])
  await tap('.bubble + .hs-endline')
  expect(textsOf('.hs-said')).toEqual(['Mine'])
})
