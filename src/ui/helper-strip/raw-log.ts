/** The log lines and step labels that this device received from each agent, for the lanes that those agents run. */

import { touch } from '@/util/recent'
import { withoutTerminalMarks } from '@/util/terminal-marks'
import type { Down, HelperLane } from '@/wire/types'
import { isLive, now, skew } from './ledger'

export interface RawRow {
  at: number
  /** "tool", or the kind of the log line. */
  k: string
  x: string
}

const RAW_RING = 200
const RAW_AGENTS = 40
const RAW_TEXT = 400
/** The lane's times and the rows' are stamped at different places. */
const MARGIN_MS = 1000

/** `cut`: the time of the last row that was pushed out. */
const logs = new Map<string, { rows: RawRow[]; cut: number }>()
const openedAt = Date.now()

export function onLaneLog({ agentId = '', at = 0, kind = 'log', text = '' }: Down<'task_log'>): void {
  rawPush(agentId, at, kind, withoutTerminalMarks(text))
}

/** Only the cloud's label: commands and arguments stay out. */
export function onLaneTool({ agentId = '', at = 0, label = '' }: Down<'agent_tool_event'>): void {
  rawPush(agentId, at, 'tool', label)
}

/** `early`: this device lacks the beginning. */
export function laneRawRows({ aid = '', st, startAt, endAt }: HelperLane): { rows: RawRow[]; early: boolean } {
  if (!startAt) return { rows: [], early: false }
  const { rows = [], cut = 0 } = logs.get(aid) ?? {}
  const from = startAt - MARGIN_MS
  const to = ((!isLive(st) && endAt) || now()) + MARGIN_MS
  return {
    rows: rows.filter(({ at }) => at >= from && at <= to),
    early: startAt < openedAt + skew || (cut > 0 && cut >= from),
  }
}

export function resetRawLogs(): void {
  logs.clear()
}

function rawPush(agentId: string, at: number, k: string, text: string): void {
  if (!agentId || agentId === 'assistant' || !(at > 0) || !text) return
  const log = touch(logs, agentId, logs.get(agentId) ?? { rows: [], cut: 0 }, RAW_AGENTS)
  if (log.rows.push({ at, k, x: text.slice(0, RAW_TEXT) }) > RAW_RING) log.cut = log.rows.shift()?.at ?? 0
}
