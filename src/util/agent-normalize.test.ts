import { beforeEach, expect, test } from 'vitest'
import { setCurLang } from '@/i18n'
import { applyListKind, filterOptions, validKind } from './agent-filter'
import { agentRowsOf, buildAssistantModel } from './agent-normalize'
import { tierOfEmp, tierOfEmpStrict } from './perm-tier'

/** As it comes off the wire, where nobody checked it. */
const rosterOf = (dash: unknown) => buildAssistantModel(JSON.parse(JSON.stringify(dash))).computers

beforeEach(() => setCurLang('en'))

test('what is no record is skipped, and fields of the wrong type take their defaults', () => {
  const odd = { id: 'b', name: 7, agentKind: {}, cwd: [], loginTrouble: 'x', quota: 1, permTier: ' Workspace ' }
  const computers = rosterOf({
    computers: [null, 'x', { computerId: 'c', agents: [null, [], { agentId: 'a', agentKind: 'codex' }, odd] }],
  })
  expect(computers).toMatchObject([{ name: 'My computer', online: true, agents: [{ name: 'Codex' }, {}] }])
  expect(computers[0]?.agents[1]).toEqual({
    agentId: 'b',
    name: 'computer',
    agentKind: '_default',
    instanceId: '',
    online: true,
    cwd: '',
    perm: 'workspace',
    permTier: 'net',
  })
})

test('no name turns the words around it', () => {
  const agents = [{ name: 'At\u202elas' }, { name: '\u2067', agentKind: 'codex' }]
  expect(rosterOf({ computers: [{ name: 'Ma\u202dc', agents }] })).toMatchObject([
    { name: 'Mac', agents: [{ name: 'Atlas' }, { name: 'Codex' }] },
  ])
})

test('computers without an id are told apart, but never pass for having one', () => {
  const computers = rosterOf({ computers: [{ name: 'Mac' }, { name: 'Mac' }, {}, { id: 'c4' }] })
  expect(computers.map(({ computerId, cloudId }) => [computerId, cloudId])).toEqual([
    ['Mac#0', ''],
    ['Mac#1', ''],
    ['_idx2', ''],
    ['c4', 'c4'],
  ])
})

test('the flat list of an older cloud is grouped by computer', () => {
  const agents = [
    { agentId: 'a', computerId: 'c', computerName: 'Mac', online: false },
    { agentId: 'b', online: false },
    { agentId: 'c', computerId: 'c' },
  ]
  expect(rosterOf({ computers: [], agents })).toMatchObject([
    { cloudId: 'c', name: 'Mac', online: true, agents: [{ agentId: 'a' }, { agentId: 'c' }] },
    { cloudId: '', name: 'My computer', online: false },
  ])
})

test.each([
  [{}, '', 'net'],
  [{ perm: 'readonly' }, 'read', 'read'],
  [{ perm: 'workspace' }, 'net', 'net'],
  [{ permTier: ' Full ', perm: 'readonly' }, 'full', 'full'],
  [{ permTier: 'constructor', perm: 'readonly' }, '', 'net'],
])('%o reports the tier "%s" and is shown as "%s"', (row, reported, shown) => {
  expect([tierOfEmpStrict(row), tierOfEmp(row)]).toEqual([reported, shown])
})

test('an agent has one id in the list and in the header, however it came', () => {
  const dash = JSON.parse('{"agents": [{"id": "a"}, {"agentId": 7}, {"agentId": {"toString": 1}}]}')
  expect(agentRowsOf(dash).map(({ agentId }) => agentId)).toEqual(['a', '7', ''])
  expect(rosterOf(dash)[0]?.agents.map(({ agentId }) => agentId)).toEqual(['a', '7', ''])
})

test.each([
  ['all', ['all', 'master', 'claude-code', 'codex'], true, 3],
  ['master', ['all', 'master', 'claude-code', 'codex'], true, 0],
  ['claude-code', ['all', 'master', 'claude-code', 'codex'], false, 1],
  ['aider', ['all', 'master', 'claude-code', 'codex', 'aider'], false, 0],
  ['gemini', ['all', 'master', 'claude-code', 'codex'], true, 3],
])('the stored filter "%s"', (stored, chips, master, agents) => {
  const roster = rosterOf({
    computers: [{ agents: [{ agentKind: 'codex' }, { agentKind: ' Claude ' }, { agentKind: 'odd' }] }],
  })
  const shown = applyListKind(roster, validKind(stored))
  expect(filterOptions(roster, validKind(stored)).map(({ k }) => k)).toEqual(chips)
  expect([shown.master, shown.computers.flatMap((computer) => computer.agents).length]).toEqual([master, agents])
})
