import { beforeEach, expect, test, vi } from 'vitest'
import { asRecord } from '@/util/read'
import { createProjection } from './projection'

beforeEach(() => void vi.useFakeTimers())

function project({ accepted = true, acked = true } = {}) {
  const list = (): unknown[] => []
  const seen = { delivered: list(), acks: list(), requests: list(), ends: list() }
  const projection = createProjection({
    generation: () => 2,
    thread: () => 'assistant',
    deliver({ type, _nativeSeq }) {
      if (type === 'broken') throw new Error('A handler fell over')
      seen.delivered.push(_nativeSeq)
    },
    async ask(operation, record) {
      const { sequence, frame } = asRecord(record)
      if (operation === 'ackEvents') seen.acks.push(sequence)
      else seen.requests.push(asRecord(frame).clientMessageId)
      return acked ? { ok: true, value: { accepted } } : { ok: false }
    },
    report: (_, { reason }) => reason && seen.ends.push(reason),
    giveUp: (over) => seen.ends.push(over),
  })
  const send = (_nativeSeq: number, more = {}) => projection.take({ _nativeGeneration: 2, _nativeSeq, ...more })
  const receipt = (sequence: number) =>
    send(sequence, { type: 'reconcile_complete', clientMessageId: seen.requests.at(-1) })
  return { ...seen, ...projection, send, receipt }
}

test('held and drained frames pass once and in order, under one acknowledgement', async () => {
  const call = project()
  for (const sequence of [9, 8]) call.send(sequence)
  call.send(10, { _nativeGeneration: 1 })
  call.hydrate([7, 8].map((_nativeSeq) => ({ _nativeGeneration: 2, _nativeSeq })))
  await vi.runAllTimersAsync()
  expect(call).toMatchObject({ delivered: [7, 8, 9], acks: [9], requests: [] })
})

test('frames behind a gap wait for its receipt, for a second one when it widened, and outlast a handler that throws', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const call = project()
  call.hydrate()
  for (const sequence of [1, 2, 5]) call.send(sequence)
  call.send(9, { type: 'native_projection_gap', droppedThrough: 8 })
  call.receipt(10)
  call.send(11, { type: 'broken' })
  call.send(12)
  expect(call.delivered).toEqual([1, 2])
  expect(new Set(call.requests).size).toBe(2)
  call.receipt(13)
  await vi.runAllTimersAsync()
  expect(call).toMatchObject({ delivered: [1, 2, 5, 12], acks: [13], ends: [] })
})

test.for([
  ['receipt-timeout', true, 3, 5],
  ['rejected', false, 3, 5],
  ['buffer-limit', true, 1203, 1],
] as const)('a gap that cannot be closed ends the call: %s', async ([reason, accepted, last, requests]) => {
  const call = project({ accepted })
  call.hydrate()
  call.send(1)
  for (let sequence = 3; sequence <= last; sequence++) call.send(sequence)
  await vi.runAllTimersAsync()
  call.send(2)
  expect(call).toMatchObject({ delivered: [1], ends: [reason, 'gap'] })
  expect(call.requests).toHaveLength(requests)
})

test('the fourth acknowledgement in a row that fails ends the call', async () => {
  const call = project({ acked: false })
  call.hydrate()
  call.send(1)
  await vi.runAllTimersAsync()
  expect(call).toMatchObject({ acks: [1, 1, 1, 1], ends: ['acks'] })
})
