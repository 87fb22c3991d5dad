/** What a thread's assistant offers after a slash: its skills, its connector's commands, and the tools it can reach. */

import type { Dashboard, ThreadId } from '@/wire/types'
import { agentIdOf } from './brain-id'
import { asList, asRecord, asText, isRecord } from './read'

export interface SkillEntry {
  /** Without its slash. */
  name: string
  description: string
  kind: (typeof SKILL_KINDS)[number]
  /** "plugin" for what a plugin brings. */
  source: string
  icon: string
  aliases: string[]
  argHint: string
  /** Listed, but nothing that can be typed. */
  connector?: true
}

export interface AgentSkills {
  items: SkillEntry[]
  connectors: SkillEntry[]
  /** The catalogue is known. An older connector reports commands without one. */
  available: boolean
  loading: boolean
}

type Fields = Record<string, unknown>

/** In the order of the menu. */
const SKILL_KINDS = ['skill', 'command', 'tool'] as const

export function readAgentSkills(
  dash: Partial<Dashboard>,
  thread: ThreadId,
  commands?: { items?: unknown; loading?: boolean },
  gmailLabel = 'Gmail',
): AgentSkills {
  const isMaster = thread === 'assistant'
  const row = asRecord(isMaster ? dash.master : rowOf(dash, thread))
  const catalogue = Array.isArray(row.skills) ? row : asRecord(row.skills)
  const refused = catalogue.available === false

  const reported = records(commands?.items).map(({ cmd, desc, aliases, argHint }) => {
    return { name: cmd, description: desc, kind: 'command', source: 'builtin', aliases, argHint }
  })
  const named = (refused ? [] : [...records(catalogue.skills), ...reported]).map(entryOf).flatMap(typeable)
  const items = named.filter(({ name }, at) => named.findIndex((other) => other.name === name) === at)

  const reachable = records(Array.isArray(row.connectors) || !isMaster ? row.connectors : dash.mcpEndpoints)
  if (isMaster && dash.gmail?.connected === true) reachable.push({ name: gmailLabel, description: dash.gmail.account })
  const connectors = reachable
    .filter(({ name }) => typeof name === 'string')
    .map((one): SkillEntry => ({ ...entryOf(one), kind: 'tool', connector: true }))

  const available = !refused && Array.isArray(catalogue.skills)
  return { items, connectors, available, loading: commands?.loading === true }
}

/** The entries whose name, description or aliases hold `query`, grouped by kind. */
export function matchSkills(entries: readonly SkillEntry[], query: string): SkillEntry[] {
  const holds = (text: string) => text.toLocaleLowerCase().includes(query.toLocaleLowerCase())
  const matches = entries.filter(({ name, description, aliases }) => [name, description, ...aliases].some(holds))
  return SKILL_KINDS.flatMap((kind) => matches.filter((entry) => entry.kind === kind))
}

function rowOf({ computers, agents, contacts }: Partial<Dashboard>, thread: ThreadId): Fields | undefined {
  const bare = agentIdOf(thread) || thread
  const rows = [...records(computers).map((computer) => computer.agents), agents, contacts].flatMap(records)
  return rows.find(({ agentId, id }) => agentId === bare || id === thread || id === bare)
}

function entryOf(item: Fields): SkillEntry {
  return {
    name: asText(item.name).trim(),
    description: asText(item.description),
    kind: SKILL_KINDS.find((kind) => kind === item.kind) ?? 'skill',
    source: asText(item.source),
    icon: asText(item.icon),
    aliases: asList(item.aliases).map(asText),
    argHint: asText(item.argHint),
  }
}

function typeable(entry: SkillEntry): SkillEntry[] {
  const name = entry.name.replace(/^\//, '')
  return /^\S+$/.test(name) ? [{ ...entry, name }] : []
}

function records(list: unknown): Fields[] {
  return asList(list).filter(isRecord)
}
