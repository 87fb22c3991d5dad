import { expect, test } from 'vitest'
import type { ComputerRow } from '@/wire/types'
import { buildAssistantModel } from './agent-normalize'
import { computerEngines } from './computer-engines'

const reading = (ageMs: number | undefined, email?: string) => ({ ageMs, ...(email && { account: { email } }) })
const CODEX = { agentKind: 'codex', installed: true, account: { email: 'found@x' } }
const agent = (more = {}) => ({
  agentId: 'a',
  name: 'A',
  cwd: '',
  agentKind: 'codex',
  online: true,
  agentVersion: '2.1',
  ...more,
})

test.each<[string, Partial<ComputerRow>, object[]]>([
  ['not installed, though an agent runs', { detected: [{ ...CODEX, installed: false }], agents: [agent()] }, []],
  ['not looked for, and its agent offline', { agents: [agent({ online: false })] }, []],
  ['not looked for, but running', { agents: [agent()] }, [{ agentKind: 'codex', agentVersion: '2.1' }]],
  [
    'the youngest reading brings its own account',
    { detected: [{ ...CODEX, quota: reading(60_000) }], agents: [agent({ quota: reading(5000, 'young@x') })] },
    [{ quota: { ageMs: 5000 }, account: { email: 'young@x' } }],
  ],
  [
    'a reading without an age is the oldest',
    { detected: [{ ...CODEX, quota: reading(9) }], agents: [agent({ quota: reading(undefined, 'old@x') })] },
    [{ quota: { ageMs: 9 }, account: { email: 'found@x' } }],
  ],
])('%s', (_, row, engines) => {
  const computers = [{ computerId: 'pc', name: 'PC', online: true, agents: [], ...row }]
  expect(buildAssistantModel({ computers }).computers.flatMap(computerEngines)).toMatchObject(engines)
})
