/** Two computers and five agents, chosen so that each engine and each form of quota is met. */

import type { AgentRow, ComputerRow } from '@/wire/types'
import { readingOf } from '../context'
import { LATEST_CONNECTOR } from '../dashboard'
import { defaultModelOf } from '../engines'
import { DEMO } from '../store'

const HOUR_MS = 3_600_000

/** Fresh rows, all idle. */
export function demoComputers(now: number): ComputerRow[] {
  const inHours = (hours: number) => new Date(now + hours * HOUR_MS).toISOString()
  const plan = { kind: 'sub', ageMs: 1000, account: { email: DEMO.email } }

  const atlas = claudeCode('Atlas', '1', '/code/site', {
    usage: readingOf(88_900),
    quota: {
      ...plan,
      plan: 'max',
      tier: 'max_5x',
      fiveHour: { util: 34, resets: inHours(4) },
      sevenDay: { util: 61, resets: inHours(96) },
    },
  })
  const nova = codex('Nova', '1', '/code/shop', {
    quota: {
      ...plan,
      plan: 'plus',
      uni: {
        scope: 'agent',
        windows: [
          { key: '5h', used: 12, cap: 100 },
          { key: '7d', used: 40, cap: 100 },
        ],
      },
    },
  })
  const iris = claudeCode('Iris', '2', '/code/photos')
  const juno = claudeCode('Juno', '1', '/code/books', {
    quota: {
      ...plan,
      plan: 'pro',
      fiveHour: { util: 8, resets: inHours(3) },
      sevenDay: { util: 47, resets: inHours(72) },
      limits: [
        { kind: 'session', group: 'session', name: 'Session', pct: 8, resets: inHours(3) },
        { kind: 'weekly_all', group: 'weekly', name: 'Week', pct: 47, resets: inHours(72) },
        { kind: 'weekly_model', group: 'weekly', name: 'Opus', pct: 78, resets: inHours(72) },
      ],
    },
  })
  const otto = codex('Otto', '1', '/code/archive', {
    loginTrouble: { at: now, kind: 'expired' },
    quota: { ...plan, plan: 'plus', sevenDay: { util: 100, resets: inHours(48) } },
  })

  return [
    {
      computerId: 'studio',
      name: 'Studio',
      online: true,
      connectorVersion: LATEST_CONNECTOR,
      appManaged: true,
      osPerms: { mic: 'on', screen: 'off', accessibility: 'on' },
      suggestedDirs: [{ label: 'site', path: '/code/site' }],
      detected: [{ agentKind: 'codex', name: 'Codex', installed: true, loggedIn: true }],
      agents: [atlas, nova, iris],
    },
    { computerId: 'office', name: 'Office', online: true, connectorVersion: '204', agents: [juno, otto] },
  ]
}

function claudeCode(name: string, instanceId: string, cwd: string, more?: Partial<AgentRow>): AgentRow {
  return { ...newAgent(name, 'claude-code'), instanceId, cwd, ...more }
}

function codex(name: string, instanceId: string, cwd: string, more?: Partial<AgentRow>): AgentRow {
  return { ...newAgent(name, 'codex'), instanceId, cwd, ...more }
}

export function newAgent(name: string, agentKind: string): Omit<AgentRow, 'cwd'> {
  const model = defaultModelOf(agentKind)
  return {
    agentId: name.toLowerCase(),
    name,
    agentKind,
    agentVersion: '2.1',
    online: true,
    busy: false,
    perm: 'workspace',
    permTier: 'net',
    model,
    selectedModel: '',
    diffOk: 1,
    ...(agentKind === 'claude-code' && { compactOk: 1, helperStopOk: 1, ctxOk: 1 }),
    capabilities: {
      unavailable: [],
      effort: { supported: ['low', 'medium', 'high'], default: 'medium' },
      model: { defaultModel: model },
    },
  }
}
