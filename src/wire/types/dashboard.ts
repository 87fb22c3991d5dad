/** The records of the dashboard snapshot and of the settings: computers, agents, quotas, models, keys. */

import type * as F from '../fields'
import type * as U from '../fields-uplink'
import type { ThreadId } from './conversation'
import type { Listed, OneOf, Opaque } from './listed'

/** A key without a value is left out, so every one may be missing. */
export interface DashboardRecord extends Partial<ListedDashboard> {
  mcpEndpoints?: McpEndpoint[]
  /** Absent while the spoken language is automatic. */
  speechLang?: string
  speakOff?: ThreadId[]
  statusVoiceOff?: boolean
  voiceByBrain?: Record<ThreadId, string>
  apns?: boolean
  modelSwitch?: boolean
  assistantEffort?: AssistantEffort
  quota?: EngineQuota | null
  quotaAccount?: EngineQuota | null
  /** The last figures of Codex agents whose computer is offline: `computers` no longer lists them. */
  rosterAgents?: AgentRow[]
}

type ListedDashboard = Listed<
  typeof F.DASHBOARD_FIELDS,
  {
    master: { id: string; online?: boolean } & Pick<AgentRow, 'skills' | 'connectors' | 'available'>
    computers: ComputerRow[]
    workorders: Opaque[]
    agentHistory: AgentRun[]
    assistantBrain: { agentId?: string; name?: string } | null
    masterBrain: Opaque
    byoProviders: ByoProvider[]
    byoKey: ByoKey
    contacts: Contact[]
    /** The older flat roster; read only without `computers`. */
    agents: AgentRow[]
    usage: ThreadUsage
    localAgent: { online: boolean; name?: string }
    gmail: { connected: boolean; configured?: boolean; account?: string; connectedAt?: number }
  }
>

export interface ComputerRow {
  computerId: string
  name: string
  online: boolean
  agents: AgentRow[]
  connectorVersion?: string
  /** The connector lives in the desktop app and is updated with it. */
  appManaged?: boolean
  osPerms?: OsPerms
  detected?: DetectedEngine[]
  suggestedDirs?: SuggestedDir[]
  removedAgents?: RemovedAgent[]
}

export interface AgentRow extends ListedAgentRow {
  /** The engine on that computer must sign in again. */
  loginTrouble?: { at: number; kind: string }
  agentVersion?: string
  capabilities?: AgentCapabilities
  /** False beside a bare list of `skills`: the connector cannot list them. */
  available?: boolean
  connectors?: { name: string; description?: string; icon?: string }[]
  /** These two only in the older flat roster. */
  computerId?: string
  computerName?: string
}

type ListedAgentRow = Listed<
  typeof F.AGENT_ROW_FIELDS,
  {
    lastMsg?: { text: string; ts: number; role?: string }
    usage?: UsageReading | null
    quota?: EngineQuota | null
    skills?: Skill[] | { skills: Skill[]; available?: boolean; updatedAt?: number }
    lead?: 1
  },
  'instanceId' | 'perm' | 'permTier'
>

export interface AgentCapabilities {
  /** What this agent has no real source for, so that no device shows it. */
  unavailable?: string[]
  effort?: { supported: string[]; default?: string }
  model?: { defaultModel?: string }
}

export interface Skill {
  name: string
  description?: string
  kind?: 'skill' | 'command' | 'tool'
  /** "plugin" for what a plugin brings. */
  source?: string
  icon?: string
  aliases?: string[]
  argHint?: string
}

/** An engine that the connector found on its computer. */
export interface DetectedEngine {
  agentKind: string
  name?: string
  installed?: boolean
  loggedIn?: boolean
  agentVersion?: string
  account?: EngineAccount
  quota?: EngineQuota | null
}

export interface SuggestedDir {
  label?: string
  path: string
}

export type OsPerms = Partial<Record<OneOf<typeof F.OS_PERMS_FIELDS>, OneOf<typeof F.OS_PERMS_VALUES>>>
export type RemovedAgent = Listed<typeof F.REMOVED_AGENT_FIELDS>

export interface AgentRun {
  agentId: string
  agentName: string
  task: string
  startedAt: number
  endedAt: number
  status: 'done' | 'error' | 'cancelled'
  model: string
  durationMs: number
  tokensIn?: number
  tokensOut?: number
  costUsd?: number
}

/** One reading of an engine's context window, in tokens. */
export interface UsageReading {
  ctx?: number
  max?: number
  /** Nothing was read since a new conversation began, or since it was compacted. */
  mark?: 'reset' | 'compact'
  detail?: { cats: ContextCategory[]; auto?: number }
}

export interface ContextCategory {
  name: string
  kind: OneOf<typeof U.AGENT_CTX_KINDS>
  tokens: number
}

export interface ThreadUsage extends UsageReading {
  brain?: ThreadId
  agentKind?: string
  model?: string
}

/** An engine's usage windows. Connectors of three generations write `fiveHour` and `sevenDay`, `limits` or `uni`. */
export interface EngineQuota {
  kind?: string
  plan?: string
  tier?: string
  /** How old the figures were when the snapshot was made. */
  ageMs?: number
  account?: EngineAccount
  fiveHour?: { util: number; resets?: string }
  sevenDay?: { util: number; resets?: string }
  limits?: { kind: string; group?: string; name?: string; pct: number; resets?: string }[]
  uni?: {
    scope?: string
    unlimited?: boolean
    windows?: { key: string; used?: number; cap?: number; unlimited?: boolean }[]
  }
}

export interface EngineAccount {
  email?: string
  org?: string
}

/** The cloud assistant's thinking depth; `revision` rises with each change. */
export interface AssistantEffort {
  supported: string[]
  default: string
  choice: string
  revision: number
  actual?: string | null
}

export type ModelItem = Listed<typeof F.MODEL_ITEM_FIELDS>
export type SlashItem = Listed<typeof F.SLASH_ITEM_FIELDS>
export type ModelReason = 'model_not_supported' | 'model_not_configured' | 'agent_rejected' | 'sanitize_rejected'

export interface ByoProvider {
  id: string
  label: string
  keyPrefix?: string
  models: ByoModel[]
}

export interface ByoModel {
  id: string
  label: string
  /** Whether the person's key can call it, where the cloud has tried. */
  available?: boolean
  /** "live" when the list is the provider's own, fetched with that key. */
  src?: string
}

/** The state of the user's own provider key; never the key. */
export interface ByoKey {
  set: boolean
  mask?: string
  provider?: string
  model?: string
  /** The providers with a stored key; absent until the first was saved. */
  saved?: string[]
}

export interface McpEndpoint {
  name: string
  oauth?: boolean
  probe?: { ok: boolean; detail?: string; hint?: string }
}

export interface Contact {
  id: string
  name: string
  blurb?: string
  online?: boolean
}

export type BackendType = 'claude-sub' | 'claude-token' | 'anthropic-api'

/** The engine of a fleet member. */
export interface MemberBackend {
  current?: BackendType
  remote?: boolean
  slots?: Partial<Record<BackendType, { set: boolean; mask?: string; baseUrl?: string }>>
}

export type MemberSpec = Listed<typeof U.BRAIN_SPEC_FIELDS>
export type MemberPatch = Listed<typeof U.BRAIN_PATCH_FIELDS>

/** A stored token never comes back; only whether there is one. */
export interface MemberConfig {
  name?: string
  self?: string
  isLocal?: boolean
  cwd?: string
  endpoint?: string
  hasToken?: boolean
}

/** An agent program that a fleet server found on its machine. */
export interface DiscoveredAgent {
  id: string
  name: string
  emoji?: string
  version?: string
  /** "native" or "sidecar"; anything else is not supported. */
  support?: string
  added?: boolean
  self?: string
  hint?: string
}
