/** The shape of the dashboard and of its rows. */

import type {
  AgentRow,
  AssistantEffort,
  ComputerRow,
  DashboardRecord,
  EngineQuota,
  McpEndpoint,
  Skill,
  ThreadUsage,
  UsageReading,
} from '@/wire/types'
import { uKey } from '../brain-id'
import {
  agent,
  type Fields,
  flag,
  id,
  number,
  opaque,
  orNull,
  type Reader,
  read,
  tableOf,
  text,
  thread,
} from '../shape'

const READING: Fields<UsageReading> = {
  ctx: number,
  max: number,
  mark: text,
  detail: { cats: [{ name: text, kind: text, tokens: number }], auto: number },
}

export const USAGE: Fields<ThreadUsage> = { ...READING, brain: thread, agentKind: text, model: text }

export const EFFORT: Fields<AssistantEffort> = {
  supported: [text],
  default: text,
  choice: text,
  revision: number,
  actual: orNull<string>(text),
}

export const MCP_ENDPOINT: Fields<McpEndpoint> = {
  name: text,
  oauth: flag,
  probe: { ok: flag, detail: text, hint: text },
}

const ACCOUNT = { email: text, org: text }

const QUOTA = orNull<EngineQuota>({
  kind: text,
  plan: text,
  tier: text,
  ageMs: number,
  account: ACCOUNT,
  fiveHour: { util: number, resets: text },
  sevenDay: { util: number, resets: text },
  limits: [{ kind: text, group: text, name: text, pct: number, resets: text }],
  uni: { scope: text, unlimited: flag, windows: [{ key: text, used: number, cap: number, unlimited: flag }] },
})

const SKILL: Fields<Skill> = {
  name: text,
  description: text,
  kind: text,
  source: text,
  icon: text,
  aliases: [text],
  argHint: text,
}

/** A bare list from older connectors, else a record around it. */
const skills: Reader<AgentRow['skills']> = (value) =>
  read<Skill[]>([SKILL], value) ??
  read<Exclude<AgentRow['skills'], Skill[]>>({ skills: [SKILL], available: flag, updatedAt: number }, value)

const INVENTORY: Fields<Pick<AgentRow, 'skills' | 'available' | 'connectors'>> = {
  skills,
  available: flag,
  connectors: [{ name: text, description: text, icon: text }],
}

const AGENT_ROW: Fields<AgentRow> = {
  agentId: agent,
  name: text,
  agentKind: text,
  instanceId: id,
  online: flag,
  cwd: text,
  perm: text,
  permTier: text,
  lastMsg: { text: text, ts: number, role: text },
  usage: orNull<UsageReading>(READING),
  quota: QUOTA,
  busy: flag,
  activity: text,
  task: text,
  startedAt: number,
  statusAt: number,
  model: text,
  selectedModel: text,
  compacting: flag,
  compactOk: flag,
  helperStopOk: flag,
  ctxOk: flag,
  diffOk: flag,
  ...INVENTORY,
  lead: flag,
  loginTrouble: { at: number, kind: text },
  agentVersion: text,
  capabilities: { unavailable: [text], effort: { supported: [text], default: text }, model: { defaultModel: text } },
  computerId: id,
  computerName: text,
}

const COMPUTER_ROW: Fields<ComputerRow> = {
  computerId: id,
  name: text,
  online: flag,
  agents: [AGENT_ROW],
  connectorVersion: id,
  appManaged: flag,
  osPerms: { mic: text, screen: text, accessibility: text },
  detected: [
    {
      agentKind: text,
      name: text,
      installed: flag,
      loggedIn: flag,
      agentVersion: text,
      account: ACCOUNT,
      quota: QUOTA,
    },
  ],
  suggestedDirs: [{ label: text, path: text }],
  removedAgents: [{ tombId: text, kind: text, name: text, removedAt: number }],
}

export const DASHBOARD: Fields<DashboardRecord> = {
  ts: number,
  master: { id: text, online: flag, ...INVENTORY },
  computers: [COMPUTER_ROW],
  agents: [AGENT_ROW],
  rosterAgents: [AGENT_ROW],
  localAgent: { online: flag, name: text },
  latestConnectorVersion: id,
  activeAssistant: text,
  activeBrain: text,
  assistantBrain: orNull<{ agentId?: string; name?: string }>({ agentId: id, name: text }),
  masterBrain: opaque,
  workorders: [opaque],
  agentHistory: [
    {
      agentId: agent,
      agentName: text,
      task: text,
      startedAt: number,
      endedAt: number,
      status: text,
      model: text,
      durationMs: number,
      tokensIn: number,
      tokensOut: number,
      costUsd: number,
    },
  ],
  contacts: [{ id: text, name: text, blurb: text, online: flag }],
  byoProviders: [
    { id: text, label: text, keyPrefix: text, models: [{ id: text, label: text, available: flag, src: text }] },
  ],
  byoKey: { set: flag, mask: text, provider: text, model: text, saved: [text] },
  usage: USAGE,
  quota: QUOTA,
  quotaAccount: QUOTA,
  assistantEffort: EFFORT,
  modelSwitch: flag,
  vapidPublicKey: text,
  apns: flag,
  gmail: { connected: flag, configured: flag, account: text, connectedAt: number },
  mcpEndpoints: [MCP_ENDPOINT],
  speechLang: text,
  speakOff: [thread],
  statusVoiceOff: flag,
  voiceByBrain: tableOf(text, uKey),
}
