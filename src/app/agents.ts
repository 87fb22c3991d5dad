/** What each agent is doing right now, and what the user calls it. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { thisConn } from '@/net/conn-epoch'
import { uiPrompt } from '@/ui/confirm'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { toast } from '@/ui/notify'
import { AGENT_NAME_MAX, sanAgentName } from '@/util/agent-label'
import { agentThread } from '@/util/brain-id'
import { type AgentStatus, reconcileSnapshotRow, sameStatus, saysSomething, statusFrom } from '@/util/busy-truth'
import { clearTable, type Table, table } from '@/util/table'
import { type TerminalRecord, terminalRecord } from '@/util/terminal-record'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { AgentRow, Down, FrameHandlers } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from './account'
import { showThreadStatus } from './head-status'

export interface AgentsDeps {
  agentStatusMap: Table<AgentStatus>
  agentNameOverrides: Table<string>
  benchTerminal: Table<TerminalRecord>
  updateBrainName(): void
  /** The work line and the narration. */
  redrawLiveWork(): void
}

/** A rename that is on its way: the name before it, the connection that took it, and when. */
interface SentRename {
  name: string
  before: string
  line: object
  at: number
}

/** For this long a dashboard with another name may have been made before the rename arrived. */
const RENAME_CROSSING_MS = 30_000

const sentRenames = table<SentRename>()
let deps: AgentsDeps

export function initAgents(record: AgentsDeps): void {
  deps = record
}

export const frames: FrameHandlers = {
  [FRAME.AGENT_STATUS](frame) {
    applyAgentStatus(frame)
    agentLiveChanged()
  },
}

/** Redraws whatever shows who is working. */
export function agentLiveChanged(): void {
  renderMyComputersEntry()
  deps.redrawLiveWork()
}

/** The end of a task ends a busy state, whatever the times say. */
export function applyAgentDone(done: Down<'agent_done'>): void {
  const { agentId } = done
  if (!agentId) return
  deps.benchTerminal[agentThread(agentId)] = terminalRecord(done, Date.now())
  if (deps.agentStatusMap[agentId]?.busy) dropStatus(agentId)
}

/** `dashAt` is the snapshot's cloud time, 0 when it has none. */
export function reconcileDashRow(row: AgentRow, dashAt: number, now: number): void {
  const { agentId } = row
  if (!agentId) return
  const known = deps.agentStatusMap[agentId]
  const verdict = reconcileSnapshotRow(known, row, dashAt, now)
  if (verdict.op === 'clear') dropStatus(agentId)
  if (verdict.op !== 'set') return
  deps.agentStatusMap[agentId] = verdict.entry
  // After a start or a reconnect no status frame repeats what the snapshot has told.
  if (verdict.entry.busy && !known?.busy) followHeadStatus(agentId)
}

/** The cloud drops the agents of a computer that went away, and never says that their work has ended. */
export function forgetAbsentAgents(rows: AgentRow[]): void {
  for (const agentId of Object.keys(deps.agentStatusMap)) {
    if (!rows.some((row) => row.agentId === agentId)) dropStatus(agentId)
  }
}

/**
 * The one road of every rename. Without `typed` it asks; an empty name brings back the one that the computer reports.
 * The new name shows once the frame is on its way, and is called done when a dashboard carries it.
 */
export async function renameAgent(agentId: string, current: string, typed?: string): Promise<void> {
  if (blockIfNotLoggedIn()) return
  const raw = typed ?? (await askForName(current))
  if (raw === null || raw === current) return
  const name = sanAgentName(raw)
  if (name === current) return
  if (!(await wsSendForCurrentIdentity({ type: FRAME.SET_AGENT_NAME, agentId, name }))) return toast(t('rename.failed'))

  sentRenames[agentId] = { name, before: current, line: thisConn(), at: Date.now() }
  if (name) deps.agentNameOverrides[agentId] = name
  else delete deps.agentNameOverrides[agentId]
  deps.updateBrainName()
  renderMyComputersEntry()
}

/** A socket can take a frame and never deliver it, so the dashboard has the last word on every rename. */
export function reconcileAgentNameOverrides(rows: AgentRow[]): void {
  for (const [agentId, { name, before, line, at }] of Object.entries(sentRenames)) {
    const row = rows.findLast((one) => one.agentId === agentId)
    // A roster without the agent says nothing about its name.
    if (!row) continue
    const reported = row.name || before
    const sameLine = line === thisConn()
    const done = name ? reported === name : reported !== before
    if (!done && sameLine && Date.now() - at < RENAME_CROSSING_MS) continue
    delete sentRenames[agentId]
    delete deps.agentNameOverrides[agentId]
    if (done) toast(name ? t('rename.done', { name }) : t('rename.cleared'))
    // A cleared name may give way to the same one, so on a line that held there is nothing to tell either way.
    else if (reported === before && (name || !sameLine)) toast(t('rename.failed'))
  }
}

function forgetSentRenames(): void {
  clearTable(sentRenames)
}
onWipe('caches by thread and agent', forgetSentRenames)

function applyAgentStatus(frame: Down<'agent_status'>): void {
  const { agentId } = frame
  if (!agentId) return
  const known = deps.agentStatusMap[agentId]
  const status = statusFrom(frame, Date.now())
  // A repeated status must move no clock.
  if (known && sameStatus(known, status)) return
  if (status.busy && !known?.busy) delete deps.benchTerminal[agentThread(agentId)]
  if (saysSomething(status)) deps.agentStatusMap[agentId] = status
  else delete deps.agentStatusMap[agentId]
  followHeadStatus(agentId)
}

function dropStatus(agentId: string): void {
  delete deps.agentStatusMap[agentId]
  followHeadStatus(agentId)
}

function followHeadStatus(agentId: string): void {
  if (activeBrain === agentThread(agentId)) showThreadStatus()
}

function askForName(current: string): Promise<string | null> {
  return uiPrompt({
    title: t('rename.prompt', { name: current }),
    value: current,
    maxLength: AGENT_NAME_MAX,
    placeholder: t('rename.placeholder'),
    okLabel: t('rename.save'),
  })
}
