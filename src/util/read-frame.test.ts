import { expect, test } from 'vitest'
import { readFrame } from './read-frame'

const line = { seq: 1, r: 'cc', text: 'Hi' }
const roster = (agent: object) => ({ computers: [{ agents: [{ agentId: 'a', ...agent }] }] })

test.each<[string, string, object, object | null]>([
  ['a wrong field is left out', 'error', { where: {}, msg: 'm', rs: [1] }, { msg: 'm' }],
  ['a wrong thread voids the frame', 'cctext', { brain: 7, text: 'Hi' }, null],
  ['so does a wrong agent', 'agent_done', { agentId: ['atlas'] }, null],
  ['null is as if not sent, and unknown fields pass', 'file', { brain: null, mime: null, novel: [7] }, { novel: [7] }],
  ['an entry of no thread goes alone', 'history', { entries: [7, { ...line, brain: {} }, line] }, { entries: [line] }],
  ['an entry outlives a time that is none', 'history', { entries: [{ ...line, ts: 1e20 }] }, { entries: [line] }],
  ['half a table of epochs is none', 'history', { resetEpochs: { assistant: 2, 'agent:atlas': {} } }, {}],
  ['an alias is folded', 'reply_start', { brain: 'orlavo', turn: '1.10' }, { brain: 'assistant', turn: '1.10' }],
  [
    'also in entries and keys',
    'history',
    { entries: [{ brain: 'master' }], resetEpochs: { orlavo: 2 } },
    { entries: [{ brain: 'assistant' }], resetEpochs: { assistant: 2 } },
  ],
  [
    'rows are read to their depth, and may say "none"',
    'dashboard',
    roster({ quota: null, loginTrouble: { at: {} }, capabilities: { effort: { supported: ['low', {}] } } }),
    roster({ quota: null, loginTrouble: {}, capabilities: { effort: { supported: ['low'] } } }),
  ],
  ['a name has the type of its own frame', 'agent_helper', { lanes: [{ n: 'Done' }] }, { lanes: [{ n: 'Done' }] }],
  ['a name from the prototype is just unknown', 'constructor', { name: 7 }, { name: 7 }],
])('%s', (_, type, sent, read) => {
  expect(readFrame(JSON.stringify({ type, ...sent }))).toEqual(read && { type, ...read })
})

test.each(['brain_added', 'brain_updated', 'brain_removed'])('%s may carry the whole member', (type) => {
  const frame = { type, brain: { id: 'ada', name: 'Ada' } }
  expect(readFrame(JSON.stringify(frame))).toEqual(frame)
})
