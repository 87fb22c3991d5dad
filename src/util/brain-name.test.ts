import { beforeEach, expect, test } from 'vitest'
import { setCurLang } from '@/i18n'
import type { Dashboard } from '@/wire/types'
import { initBrainId, uKey } from './brain-id'
import { brainNameOf, figuresRowOf, initBrainName } from './brain-name'
import { engName } from './eng-name'

let dash: Partial<Dashboard>

beforeEach(() => {
  setCurLang('en')
  dash = { master: { id: 'm7' }, contacts: [{ id: 'ada', name: 'Ada' }] }
  initBrainId(() => dash)
  initBrainName({ getDash: () => dash, getDashAgents: () => [], getAgentName: (id) => (id === 'a:1' ? 'Atlas' : '') })
})

test.each([
  ['orlavo', 'assistant', 'Cloud Assistant'],
  ['m7', 'assistant', 'Cloud Assistant'],
  ['', 'assistant', 'Cloud Assistant'],
  ['ada', 'ada', 'Ada'],
  ['agent:a:1', 'agent:a:1', 'Atlas'],
  ['agent:gone', 'agent:gone', 'computer'],
  ['agent:', 'agent:', 'computer'],
])('"%s" is filed under %s and called %s', (thread, key, name) => {
  expect([uKey(thread), brainNameOf(uKey(thread))]).toEqual([key, name])
})

test("the dashboard's id for the cloud assistant counts only while that dashboard does", () => {
  expect(uKey('m7')).toBe('assistant')
  dash = {}
  expect(uKey('m7')).toBe('m7')
})

test('an engine backend that we do not know goes by its type', () => {
  expect(['claude-token', 'constructor'].map(engName)).toEqual(['Second subscription account', 'constructor'])
})

test('of an offline computer only the figures of its Codex agents are kept, when they can be trusted', () => {
  const kept = { agentId: 'c', name: '', cwd: '', agentKind: 'codex', online: false, ctxOk: 1 } as const
  const found = [
    kept,
    { ...kept, online: true },
    { ...kept, ctxOk: undefined },
    { ...kept, agentKind: 'claude-code' },
  ].map((row) => {
    dash = { rosterAgents: [row] }
    return figuresRowOf('agent:c') === row
  })
  expect(found).toEqual([true, false, false, false])
})
