import { beforeEach, describe, expect, test } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import { frame, holdSend, NOW, pass, tap, textsOf, world } from '../../tests/support/agent-page'
import { onDispatchLive, onDispatchLiveSync } from './dispatch-cancel'
import { onStopAllConfirm, onStopAllResult, reopenStopAll } from './stop-all-confirm'

beforeEach(() => setActiveBrain('assistant'))

describe('the key of a dispatched task', () => {
  const report = (reqId: string, state: string, sec = 0) =>
    onDispatchLive(frame('dispatch_live', { reqId, state, at: NOW + sec * 1000 }))

  test.each([
    [[0], ['Stop it']],
    [
      [0, 55],
      ['Stop it · 21:42', 'Stop it · 21:43'],
    ],
    [
      [0, 40, 0],
      ['Stop it · 21:42:10', 'Stop it · 21:42:50', 'Stop it · 21:42:10 (2)'],
    ],
  ])('is told from the others by no more time than needed: %j', (seconds, labels) => {
    for (const [n, sec] of seconds.entries()) report(`r${n}`, 'running', sec)
    expect(textsOf('.dlive')).toEqual(labels)
  })

  test('sends once, comes back when refused, and says only that the request was sent', async () => {
    report('a', 'running')
    report('b', 'running', 60)
    const line = holdSend()
    await tap('.dlive-btn')
    await tap('.dlive-btn')
    await line(false)
    await tap('.dlive-btn')
    report('a', 'running')
    report('b', 'paused')
    expect([world.sent.length, textsOf('.dlive')]).toEqual([2, ['Stop request sent · 21:42']])
  })

  test.each([
    [false, 1],
    [true, 0],
  ])('with an empty list, complete: %s, %i stays', (complete, left) => {
    report('a', 'running')
    onDispatchLiveSync(frame('dispatch_live_sync', { items: [], complete }))
    expect(textsOf('.dlive')).toHaveLength(left)
  })
})

describe('the stop-all card', () => {
  const EXPIRED = 'This confirmation has expired.'
  const OVER = 'This confirmation is no longer valid.'
  const SENT = 'Decision submitted. No result received yet.'
  const propose = (more?: object) =>
    onStopAllConfirm(
      frame('stop_all_confirm', { confirmationId: 'c', tasks: [{ task: 'a' }], expiresAt: NOW + 1000, ...more }),
    )
  const result = (status: string, more?: object) =>
    onStopAllResult(frame('stop_all_result', { confirmationId: 'c', status, ...more }))
  const card = () => textsOf('.stop-all-message, .stop-all-confirm:enabled')

  test.each([
    { tasks: [{ task: 'a' }, null] },
    { tasks: 'all' },
    { expiresAt: String(NOW + 1000) },
    { confirmationId: 7 },
  ])('is not shown for %j', (flaw) => {
    propose(flaw)
    expect(card()).toEqual([])
  })

  test('is not shown when its result came first', () => {
    result('cancelled')
    propose()
    expect(card()).toEqual([])
  })

  test('asks again on a new connection when its decision had no result', async () => {
    propose()
    await tap('.stop-all-confirm')
    expect(card()).toEqual([SENT])
    reopenStopAll()
    expect(card()).toEqual(['Submission has not been acknowledged.', 'Confirm stop'])
  })

  test('says that it has expired only when the cloud did', async () => {
    propose({ expiresAt: NOW })
    expect(card()).toEqual([EXPIRED])
  })

  test('runs out by itself, and then takes the first sound result', async () => {
    propose()
    await pass(1000)
    result('confirmed', { stopped: [1] })
    result('perhaps')
    expect(card()).toEqual([OVER])
    result('confirmed', { stopped: [1, 2], notStopped: [3] })
    result('cancelled')
    expect(card()).toEqual(['Stopped 2 tasks, 1 tasks were not stopped.'])
  })

  test.each([
    [0, false, ['Submission has not been acknowledged.', 'Confirm stop'], OVER],
    [0, true, [SENT], SENT],
    [2000, false, [OVER], OVER],
    [2000, true, [SENT], SENT],
  ])('with a decision that the line answers after %i ms with %s', async (ms, accepted, then, inTheEnd) => {
    propose()
    const line = holdSend()
    await tap('.stop-all-confirm')
    await pass(ms)
    await line(accepted)
    expect(card()).toEqual(then)
    await pass(2000)
    expect([card(), world.sent]).toEqual([
      [inTheEnd],
      [{ type: 'stop_all_decision', confirmationId: 'c', allow: true }],
    ])
  })
})
