/**
 * Whether an agent is really working. Status frames are exact but can be lost; snapshots are repeated but can be old.
 * The cloud's clock decides between them, never the order of arrival, and silence alone makes nobody idle.
 */

import { asNumber, asText } from './read'

export interface AgentStatus {
  busy: boolean
  activity: string
  task: string
  /** On the cloud's clock: when the running turn began, and when this status was made. 0 when not known. */
  startedAt: number
  cloudAt: number
  /** On the device's clock: when it last really changed. */
  lastAt: number
}

/** The status fields of an `agent_status` frame or of a snapshot's row. */
export interface StatusReport {
  busy?: boolean
  activity?: string
  task?: string
  startedAt?: number
  statusAt?: number
}

export type Verdict = { op: 'set'; entry: AgentStatus } | { op: 'clear' | 'keep' }

/** Times that the report leaves out are taken from `known`. */
export function statusFrom(report: StatusReport, now: number, known?: AgentStatus): AgentStatus {
  return {
    busy: Boolean(report.busy),
    activity: asText(report.activity),
    task: asText(report.task),
    startedAt: asNumber(report.startedAt) ?? known?.startedAt ?? 0,
    cloudAt: asNumber(report.statusAt) ?? known?.cloudAt ?? 0,
    lastAt: now,
  }
}

export function sameStatus(a: AgentStatus, b: AgentStatus): boolean {
  return a.busy === b.busy && a.activity === b.activity && a.task === b.task
}

export function saysSomething({ busy, activity, task }: StatusReport): boolean {
  return Boolean(busy || asText(activity) || asText(task))
}

/** `dashAt` is the snapshot's cloud time, 0 when it has none. */
export function reconcileSnapshotRow(
  known: AgentStatus | undefined,
  row: StatusReport,
  dashAt: number,
  now: number,
): Verdict {
  if (saysSomething(row)) {
    const entry = statusFrom(row, now, known)
    if (known && sameStatus(known, entry)) entry.lastAt = known.lastAt
    return { op: 'set', entry }
  }
  if (row.busy !== false || !known?.busy) return { op: 'keep' }
  const snapshotIsOlder = dashAt > 0 && known.cloudAt > dashAt
  return { op: snapshotIsOlder ? 'keep' : 'clear' }
}

/** A task that ended at or after the last progress shows that the idle frame was lost; later progress is a new turn. */
export function terminalOverridesBusy(
  busy: boolean,
  terminal: { at: number } | undefined,
  lastAt: number,
  startedAt: number,
): boolean {
  if (!busy || !terminal?.at) return false
  return terminal.at >= (lastAt || startedAt)
}
