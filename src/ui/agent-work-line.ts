/** The last line of a busy agent's thread: what it is doing this moment, and for how long it has been at it. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { agentIdOf, agentThread } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import type { AgentStatus } from '@/util/busy-truth'
import { touch } from '@/util/recent'
import { serverNow } from '@/util/server-clock'
import { onWipe } from '@/util/wipe'
import { ActivityHumanize, type ActivityRow } from '@/viewcore/activity-humanize'
import { inputOf, textOf } from '@/viewcore/activity-humanize/rows'
import type { Down } from '@/wire/types'
import { h, setText } from './dom'
import { leave, reside } from './log-patch'
import './agent-live.css'

export interface LiveDeps {
  live(agentId: string): AgentStatus | undefined
}

const RING = 40
const AGENTS = 30
const TICK_MS = 1000

/** Each agent's latest rows. Of what it said only the fact is kept. */
const rings = new Map<string, ActivityRow[]>()
const sentence = h('span', { class: 'awl-tx', dir: 'auto' })
const elapsed = h('span', { class: 'awl-t' })
const dots = h('span', { class: 'awl-dots', 'aria-hidden': 'true' }, h('i'), h('i'), h('i'))
/** Silent: the line under the name tells the same step, and tells it first. */
const line = h('div', { class: 'awl', role: 'status', 'aria-live': 'off' }, dots, sentence, elapsed)

let deps: LiveDeps
let tick = 0

export function initAgentWorkLine(record: LiveDeps): void {
  deps = record
  document.addEventListener('visibilitychange', syncAgentWorkLine)
}

/** False for a step that is known, as with every row: the cloud repeats the latest ones to whoever comes back. */
export function noteAgentTool(frame: Down<'agent_tool_event'>): boolean {
  const { agentId, toolName, label, at, seq, toolInput: input, toolUseId: tuid } = frame
  const { parentToolUseId: parent, subagentType: sub } = frame
  return record(agentId, { kind: 'tool', text: toolName || label, label, sub, tuid, parent, input, at, seq })
}

export function noteAgentLog({ agentId, kind, at, seq }: Down<'task_log'>): boolean {
  return record(agentId, { kind: kind || 'log', at, seq })
}

export function noteAgentDone({ agentId, at }: Down<'agent_done'>): void {
  record(agentId, { kind: 'done', at })
}

/** Null while the agent is idle, or compacting: that has a line of its own. */
export function workLineOf(agentId: string): { tx: string; since: number } | null {
  const status = agentId ? deps.live(agentId) : undefined
  if (!status?.busy || agentRowOf(agentThread(agentId))?.compacting) return null
  const since = Math.max(0, status.startedAt || 0)
  return { tx: doing(rings.get(agentId) ?? [], since, status.activity) || t('acw.status.thinking'), since }
}

export function syncAgentWorkLine(): void {
  clearTimeout(tick)
  const view = workLineOf(agentIdOf(activeBrain))
  if (!view) {
    leave(line)
    return
  }
  const ms = Math.max(0, serverNow() - view.since)
  setText(sentence, view.tx)
  setText(elapsed, view.since ? ActivityHumanize.elapsedText(ms) : '')
  line.classList.toggle('awl-nt', !view.since)
  if (!line.isConnected) reside(line, { end: 'work' })
  if (!document.hidden) tick = window.setTimeout(syncAgentWorkLine, TICK_MS - (ms % TICK_MS))
}

export function resetAgentWorkLine(): void {
  rings.clear()
  syncAgentWorkLine()
}
onWipe('activity rings', resetAgentWorkLine)

function record(agentId: string | undefined, row: ActivityRow): boolean {
  if (!agentId || agentId === 'assistant') return false
  const ring = rings.get(agentId) ?? []
  if (ring.some((known) => isSame(known, row))) return false
  touch(rings, agentId, [...ring, row].slice(-RING), AGENTS)
  if (agentId === agentIdOf(activeBrain)) syncAgentWorkLine()
  return true
}

function isSame(known: ActivityRow, { kind, tuid, seq, at }: ActivityRow): boolean {
  return known.kind === kind && (tuid ? known.tuid === tuid : Boolean(seq) && known.seq === seq && known.at === at)
}

/** Empty when the agent has spoken or thought since its last step. */
function doing(rows: ActivityRow[], since: number, label: string | undefined): string {
  const run = ActivityHumanize.lastRun(rows, { since })
  if (run) return run.tail ? textOf(inputOf(run.rows.at(-1)).desc).trim() || ActivityHumanize.sentence(run).text : ''
  // We came in the middle of the turn: the cloud's label is all there is.
  const cat = ActivityHumanize.catByLabel(label)
  return cat && cat !== 'other' ? ActivityHumanize.sentence({ cat, n: 1, rows: [] }).text : ''
}
