/** What each agent is doing right now. */

import { activeBrain } from '@/net/active-brain'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { forgetStopped, noteStopped } from '@/ui/stopped-agents'
import { agentThread } from '@/util/brain-id'
import { type AgentStatus, reconcileSnapshotRow, sameStatus, saysSomething, statusFrom } from '@/util/busy-truth'
import { serverNow } from '@/util/server-clock'
import type { Table } from '@/util/table'
import { type TerminalRecord, terminalRecord } from '@/util/terminal-record'
import { FRAME } from '@/wire/frames'
import type { AgentRow, Down, FrameHandlers } from '@/wire/types'
import { showThreadStatus } from './head-status'
import { tellAwaitedReplies } from './thread'

export interface AgentsDeps {
  agentStatusMap: Table<AgentStatus>
  benchTerminal: Table<TerminalRecord>
  /** The work line and the narration. */
  redrawLiveWork(): void
}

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

/** Tells whatever follows who is working. */
export function agentLiveChanged(): void {
  tellAwaitedReplies()
  renderMyComputersEntry()
  deps.redrawLiveWork()
}

/** The end of a task ends a busy state, whatever the times say. */
export function applyAgentDone(done: Down<'agent_done'>): void {
  const { agentId, cancelled, at = serverNow() } = done
  if (!agentId) return
  const thread = agentThread(agentId)
  deps.benchTerminal[thread] = terminalRecord(done, Date.now())
  if (cancelled) noteStopped(thread, at)
  else forgetStopped(thread)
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

/** Of the agents of a computer that went away, the cloud never says that their work has ended. */
export function forgetAbsentAgents(rows: AgentRow[]): void {
  for (const agentId of Object.keys(deps.agentStatusMap)) {
    if (!rows.some((row) => row.agentId === agentId)) dropStatus(agentId)
  }
}

function applyAgentStatus(frame: Down<'agent_status'>): void {
  const { agentId } = frame
  if (!agentId) return
  const known = deps.agentStatusMap[agentId]
  const status = statusFrom(frame, Date.now())
  // A repeated status must move no clock.
  if (known && sameStatus(known, status)) return
  if (status.busy && !known?.busy) {
    delete deps.benchTerminal[agentThread(agentId)]
    forgetStopped(agentThread(agentId))
  }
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
