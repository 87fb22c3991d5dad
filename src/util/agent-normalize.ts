/** The roster: the one reading of which computers an account has and who runs on them. Made afresh from a dashboard, never stored. */

import { t } from '@/i18n'
import type { AgentRow, ComputerRow, Dashboard, DetectedEngine, EngineQuota, OsPerms, SuggestedDir } from '@/wire/types'
import { agentKindLabel } from './agent-kind'
import { plainName } from './agent-label'
import { canonTier, normPerm, type Tier } from './perm-tier'
import { asRecord, asText, isRecord, recordsIn } from './read'
import type { Table } from './table'

export interface RosterAgent {
  agentId: string
  /** Never empty. */
  name: string
  agentKind: string
  instanceId: string
  online: boolean
  cwd: string
  perm: ReturnType<typeof normPerm>
  permTier: Tier | ''
  /** The engine on that computer must sign in again. */
  loginTrouble?: { at: number; kind: string }
  agentVersion?: string
  quota?: EngineQuota
}

export interface RosterComputer {
  /** Tells the computers of a roster apart. Made up when the cloud gave none, so it is never sent. */
  computerId: string
  /** The id that the cloud gave it, or "". */
  cloudId: string
  name: string
  online: boolean
  connectorVersion: string
  appManaged?: boolean
  osPerms: OsPerms | null
  agents: RosterAgent[]
  detected: DetectedEngine[]
  suggestedDirs: SuggestedDir[]
}

/** One engine on one computer, as far as its sign-in goes. */
export interface EngineRow
  extends Pick<RosterComputer, 'computerId' | 'connectorVersion'>,
    Pick<RosterAgent, 'agentKind' | 'loginTrouble' | 'quota'> {
  computerName: string
  /** Both the agent and its computer are. */
  online: boolean
  /** Whom the engine is signed in as. */
  account?: { email: string }
}

const TROUBLE_KIND_MAX_CHARS = 16
const EMAIL_MAX_CHARS = 200

export function buildAssistantModel(dash: Partial<Dashboard>): { computers: RosterComputer[] } {
  const computers = recordsIn(dash.computers)
  return { computers: computers.length > 0 ? computers.map(normComputer) : groupFlatRows(recordsIn(dash.agents)) }
}

/** Lays the names that were just sent over a fresh roster. */
export function applyAgentNameOverrides(computers: RosterComputer[], overrides: Table<string>): RosterComputer[] {
  for (const { agents } of computers) for (const agent of agents) agent.name = overrides[agent.agentId] || agent.name
  return computers
}

/** The first agent of that id, with its computer. */
export function findAgent(computers: RosterComputer[], agentId: string) {
  for (const computer of computers) {
    const agent = computer.agents.find((one) => one.agentId === agentId)
    if (agent) return { computer, agent }
  }
  return undefined
}

export function engineRowOf(computer: RosterComputer, agent: RosterAgent): EngineRow {
  const { cloudId: computerId, name: computerName, connectorVersion } = computer
  const { agentKind, loginTrouble, quota } = agent
  const email = asText(quota?.account?.email).trim().slice(0, EMAIL_MAX_CHARS)
  const account = email ? { email } : undefined
  const online = computer.online && agent.online
  return { computerId, computerName, connectorVersion, agentKind, online, loginTrouble, account, quota }
}

/** What an agent, or an engine that was found on a computer, is called. */
export function detectedName({ name, agentKind }: { name?: string; agentKind?: string }): string {
  return plainName(name) || agentKindLabel(agentKind)
}

/**
 * The dashboard's own agent rows: those of all computers, or the flat list of an older cloud.
 * Each has its id as a text under `agentId`, so that the header finds whoever the list shows.
 */
export function agentRowsOf(dash: Partial<Dashboard>): AgentRow[] {
  const computers = recordsIn(dash.computers)
  const rows: AgentRow[] = []
  for (const { agents } of computers.length > 0 ? computers : [dash]) {
    for (const row of recordsIn(agents))
      rows.push(asText(row.agentId) ? row : { ...row, agentId: idIn(row, 'agentId') })
  }
  return rows
}

function normEmp(row: AgentRow): RosterAgent {
  const agentKind = asText(row.agentKind) || '_default'
  const agent: RosterAgent = {
    agentId: asText(row.agentId) || idIn(row, 'agentId'),
    name: detectedName(row),
    agentKind,
    instanceId: asId(row.instanceId),
    online: row.online !== false,
    cwd: asText(row.cwd),
    perm: normPerm(row.perm),
    permTier: row.permTier ? canonTier(row.permTier) : '',
  }
  const { loginTrouble, agentVersion, quota } = row
  if (isRecord(loginTrouble)) {
    const kind = asText(loginTrouble.kind).slice(0, TROUBLE_KIND_MAX_CHARS)
    agent.loginTrouble = { at: Number(loginTrouble.at) || 0, kind }
  }
  if (asText(agentVersion)) agent.agentVersion = agentVersion
  if (quota && isRecord(quota)) agent.quota = quota
  return agent
}

function normComputer(row: Partial<ComputerRow>, position: number): RosterComputer {
  const cloudId = idIn(row, 'computerId')
  const name = plainName(row.name)
  return {
    computerId: cloudId || (name ? `${name}#${position}` : `_idx${position}`),
    cloudId,
    name: name || t('list.mycomputer'),
    online: row.online !== false,
    connectorVersion: asText(row.connectorVersion),
    appManaged: row.appManaged,
    osPerms: isRecord(row.osPerms) ? row.osPerms : null,
    agents: recordsIn(row.agents).map(normEmp),
    detected: recordsIn(row.detected),
    suggestedDirs: recordsIn(row.suggestedDirs),
  }
}

/** An older cloud lists only agents, each naming its computer. */
function groupFlatRows(rows: AgentRow[]): RosterComputer[] {
  const groups = new Map<string, RosterComputer>()
  for (const row of rows) {
    const cloudId = asId(row.computerId)
    const computerId = cloudId || asText(asRecord(row).computer) || '_'
    const group = groups.get(computerId) ?? {
      ...normComputer({ name: row.computerName || cloudId, online: false }, 0),
      computerId,
      cloudId,
    }
    const agent = normEmp(row)
    group.agents.push(agent)
    group.online ||= agent.online
    groups.set(computerId, group)
  }
  return [...groups.values()]
}

/** Older clouds call every id just `id`. */
function idIn(row: unknown, field: string): string {
  const fields = asRecord(row)
  return asId(fields[field]) || asId(fields.id)
}

function asId(value: unknown): string {
  return value && typeof value === 'number' ? String(value) : asText(value)
}
