/** What a thread is called on screen. Everything is read from the latest roster at the moment of asking. */

import { t } from '@/i18n'
import type { AgentRow, Dashboard, ThreadId } from '@/wire/types'
import { agentTitle, plainName } from './agent-label'
import { agentIdOf, agentThread, isAgentThread } from './brain-id'
import { personTable } from './person-table'
import { asText, recordsIn } from './read'

export interface BrainNameDeps {
  getDash(): Partial<Dashboard>
  getDashAgents(): readonly AgentRow[]
  /** "" for an agent that nobody knows. */
  getAgentName(agentId: string): string
}

/** As earlier rosters had them. The cloud drops the agents of a computer that falls asleep, and their chats may be open. */
const lastSeen = personTable<AgentRow>()

let deps: BrainNameDeps = { getDash: () => ({}), getDashAgents: () => [], getAgentName: () => '' }

export function initBrainName(record: BrainNameDeps): void {
  deps = record
}

/** Before the first dashboard only the roster's names are there, as this device remembers them: no settings. */
export function dashReceived(): boolean {
  return deps.getDash().type !== undefined
}

/** From our own catalogue: the dashboard's name follows the account's language, not this device's. */
export function masterName(): string {
  return t('master.name')
}

/** An agent that was never seen is a nameless computer; its thread must never pass for the cloud assistant's. */
export function brainNameOf(thread: ThreadId): string {
  if (thread === 'assistant') return masterName()
  if (isAgentThread(thread)) return deps.getAgentName(agentIdOf(thread)) || t('agent.computer')
  const member = recordsIn(deps.getDash().contacts).find((contact) => contact.id === thread)
  return plainName(member?.name) || masterName()
}

/** The thread's name, and for an agent its project too. */
export function threadTitle(thread: ThreadId): string {
  return agentTitle({ name: brainNameOf(thread), cwd: asText(lastRowOf(thread)?.cwd) })
}

/** The engine kind as the roster has it; "assistant" for the cloud assistant, "" when it is not known. */
export function akindOf(thread: ThreadId): string {
  return thread === 'assistant' ? 'assistant' : asText(lastRowOf(thread)?.agentKind)
}

/** The dashboard's own row of the thread's agent. */
export function agentRowOf(thread: ThreadId): AgentRow | undefined {
  const agentId = agentIdOf(thread)
  return agentId ? deps.getDashAgents().find((row) => row.agentId === agentId) : undefined
}

/** The same, or how it was last seen: for who it is, never for how it is. */
export function lastRowOf(thread: ThreadId): AgentRow | undefined {
  return agentRowOf(thread) ?? lastSeen[thread]
}

export function noteLastSeen(rows: AgentRow[]): void {
  for (const row of rows) lastSeen[agentThread(row.agentId)] = row
}

/** That row, or what the cloud has kept of a Codex agent since its computer went offline: figures, but no settings. */
export function figuresRowOf(thread: ThreadId): AgentRow | undefined {
  const isKept = ({ agentId, agentKind, online, ctxOk }: AgentRow) =>
    agentId === agentIdOf(thread) && agentKind === 'codex' && online === false && ctxOk === 1
  return agentRowOf(thread) ?? deps.getDash().rosterAgents?.find(isKept)
}
