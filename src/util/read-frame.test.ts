import { expect, test } from 'vitest'
import { readFrame } from './read-frame'

const line = { seq: 1, r: 'cc', text: 'Hi' }

test.each<[string, object, object | null]>([
  ['a wrong field is left out', { where: {}, msg: 'm', turn: [1] }, { msg: 'm' }],
  ['a wrong thread voids the frame', { brain: 7, text: 'Hi' }, null],
  ['so does a wrong agent', { agentId: ['atlas'] }, null],
  ['null and unknown fields pass', { brain: null, novel: { text: 7 } }, { brain: null, novel: { text: 7 } }],
  ['an entry of no thread goes alone', { entries: [7, { ...line, brain: {} }, line] }, { entries: [line] }],
  ['an entry outlives a time that is none', { entries: [{ ...line, ts: 1e20 }] }, { entries: [line] }],
  ['half a table of epochs is none', { resetEpochs: { assistant: 2, 'agent:atlas': {} } }, {}],
])('%s', (_, sent, read) => {
  expect(readFrame(JSON.stringify({ type: 'any', ...sent }))).toEqual(read && { type: 'any', ...read })
})

test.each(['brain_added', 'brain_updated', 'brain_removed'])('%s may carry the whole member', (type) => {
  const frame = { type, brain: { id: 'ada', name: 'Ada' } }
  expect(readFrame(JSON.stringify(frame))).toEqual(frame)
})
