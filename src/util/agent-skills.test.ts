import { expect, test } from 'vitest'
import type { AgentRow, Dashboard } from '@/wire/types'
import { matchSkills, readAgentSkills } from './agent-skills'

const COMMANDS = { items: [{ cmd: '/review', aliases: ['RV'] }, { cmd: '/notes' }, { cmd: 'review' }, null] }
const SKILLS = [{ name: 'lint', kind: 'tool' as const }, { name: ' /notes ' }, { name: 'two words' }, { name: '/' }]

function inventory(fields: Partial<AgentRow>) {
  const agents = [{ agentId: 'a', name: 'A', agentKind: 'codex', online: true, cwd: '/', ...fields }]
  return readAgentSkills({ computers: [{ computerId: 'c', name: 'C', online: true, agents }] }, 'agent:a', COMMANDS)
}

test.each([
  ['no catalogue', {}, false, 'command review, command notes'],
  ['a catalogue', { skills: { skills: SKILLS } }, true, 'skill notes, command review, tool lint'],
  ['a bare list', { skills: SKILLS }, true, 'skill notes, command review, tool lint'],
  ['a catalogue that is unavailable', { skills: { skills: SKILLS, available: false } }, false, ''],
  ['a bare list that is unavailable', { skills: SKILLS, available: false }, false, ''],
])('an agent with %s', (_, fields, available, listed) => {
  const read = inventory(fields)
  const rows = matchSkills(read.items, '').map(({ kind, name }) => `${kind} ${name}`)
  expect([read.available, rows.join(', ')]).toEqual([available, listed])
})

test('an alias is found in any case', () => {
  expect(matchSkills(inventory({}).items, 'rV')).toMatchObject([{ name: 'review' }])
})

test("the user's own endpoints and mail are connectors of the cloud assistant alone", () => {
  const dash: Partial<Dashboard> = { mcpEndpoints: [{ name: 'Wiki' }], gmail: { connected: true, account: 'a@b.c' } }
  expect(readAgentSkills(dash, 'assistant').connectors).toMatchObject([
    { name: 'Wiki', kind: 'tool', connector: true },
    { name: 'Gmail', description: 'a@b.c' },
  ])
  expect(readAgentSkills(dash, 'agent:a').connectors).toEqual([])
})
