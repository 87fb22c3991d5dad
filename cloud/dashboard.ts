/** The snapshot of an account: its computers, their agents, and the settings. */

import { FRAME } from '@/wire/frames'
import type { AgentRow, ByoProvider, Dashboard } from '@/wire/types'
import { announce } from './socket/line'
import { type Account, ASSISTANT, agentsOf, nameOfAgent, threadOfAgent } from './store'

export const LATEST_CONNECTOR = '210'

export const PROVIDERS: ByoProvider[] = [
  {
    id: 'claude',
    label: 'Claude',
    keyPrefix: 'sk-ant-',
    models: [
      { id: 'claude-opus-4-5', label: 'Opus 4.5' },
      { id: 'claude-haiku-4-5', label: 'Haiku 4.5' },
    ],
  },
  { id: 'deepseek', label: 'DeepSeek', models: [{ id: 'deepseek-chat', label: 'DeepSeek Chat' }] },
]

const PREVIEW_MAX = 80

const OFFERS: Partial<Dashboard> = {
  modelSwitch: true,
  latestConnectorVersion: LATEST_CONNECTOR,
  mcpEndpoints: [],
  quotaAccount: null,
  byoProviders: PROVIDERS,
}

export function dashboardOf(account: Account): Dashboard {
  const { computers, activeThread, speechLang, mutedThreads, members } = account
  const thinker = agentsOf(account).find(({ agentId }) => agentId === account.assistantAgentId)
  const reachable = computers.find(({ online }) => online)
  return {
    type: FRAME.DASHBOARD,
    ts: account.clock.now(),
    master: { id: ASSISTANT, online: true },
    activeAssistant: activeThread === ASSISTANT ? 'master' : activeThread,
    assistantBrain: thinker ? { agentId: thinker.agentId, name: nameOfAgent(account, thinker) } : null,
    localAgent: reachable ? { online: true, name: reachable.name } : { online: false },
    computers: computers.map((computer) => ({
      ...computer,
      agents: computer.agents.map((agent) => rowOf(account, agent)),
    })),
    ...(speechLang && { speechLang }),
    ...(mutedThreads.size > 0 && { speakOff: [...mutedThreads] }),
    ...(account.statusVoiceOff && { statusVoiceOff: true }),
    voiceByBrain: { ...account.voices },
    assistantEffort: account.assistantEffort,
    byoKey: account.byoKey,
    agentHistory: account.agentRuns,
    ...(members.size > 0 && { contacts: [...members].map(([id, { name = id }]) => ({ id, name, online: true })) }),
    ...OFFERS,
    ...account.dashboardExtras,
  }
}

export function announceDashboard(account: Account): void {
  announce(account, dashboardOf(account))
}

function rowOf(account: Account, agent: AgentRow): AgentRow {
  const thread = threadOfAgent(agent)
  const last = account.entries.findLast(({ brain, text }) => brain === thread && text)
  return {
    ...agent,
    name: nameOfAgent(account, agent),
    busy: agent.busy ?? false,
    ...(last?.text && { lastMsg: { text: last.text.slice(0, PREVIEW_MAX), ts: last.ts, role: last.r } }),
  }
}
