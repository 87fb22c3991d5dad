import { expect, test } from 'vitest'
import { createSendAckWatch } from './send-ack-watch'

test.each([
  [7974, { kind: 'wait', inMs: 26 }],
  [7975, { kind: 'no_ack', quietMs: 7975 }],
  [10_500, { kind: 'no_ack', quietMs: 10_500 }],
  [10_501, { kind: 'wait', inMs: 8000 }],
  [-1000, { kind: 'wait', inMs: 9000 }],
])('asked %i ms after the send', (now, verdict) => {
  const watch = createSendAckWatch()
  watch.arm('a', 0)
  expect(watch.verdict('a', now)).toEqual(verdict)
})

test('a freeze restarts every window, and the verdict still comes, also when the return is never told', () => {
  const watch = createSendAckWatch()
  for (const id of ['a', 'b', 'answered']) watch.arm(id, 0)
  watch.settle('answered')
  watch.suspend()
  expect(watch.verdict('answered', 7000)).toBeNull()
  expect(watch.verdict('a', 8000)).toEqual({ kind: 'wait', inMs: 8000 })
  expect(watch.verdict('b', 9000)).toEqual({ kind: 'wait', inMs: 7000 })
  expect(watch.verdict('a', 16_000)?.kind).toBe('no_ack')

  watch.suspend()
  watch.resume(17_000)
  expect(watch.verdict('b', 18_000)).toEqual({ kind: 'wait', inMs: 7000 })
})
