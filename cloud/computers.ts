/** The state of computers and agents, and how the devices hear of it: at work, done, online, gone. */

import { agentDone } from '@/wire/builders'
import { FRAME } from '@/wire/frames'
import type { AgentRow, ComputerRow } from '@/wire/types'
import { readContext } from './context'
import { announceDashboard } from './dashboard'
import { announce, linesOf } from './socket/line'
import { type Account, agentOfThread, nameOfAgent, threadOfAgent } from './store'
import { type RunningTurn, stopThread } from './turns'

const TASK_NAME_MAX = 60
const RUNS_MAX = 100

export function beginWork({ account, thread }: RunningTurn, task: string): void {
  const agent = agentOfThread(account, thread)
  if (!agent?.online) return
  Object.assign(agent, { busy: true, task: task.slice(0, TASK_NAME_MAX), startedAt: account.clock.now() })
  announceStatus(account, agent)
}

export function setActivity(account: Account, agent: AgentRow, activity: string): void {
  agent.activity = activity
  announceStatus(account, agent)
}

export function endWork({ account, thread, inputs }: RunningTurn, how: 'done' | 'stopped'): void {
  const agent = agentOfThread(account, thread)
  if (!agent?.busy) return
  const { agentId, agentKind, model } = agent
  const chat = inputs.length > 0
  const outcome = how === 'done' ? { ok: true } : { ok: false, cancelled: true }
  const usage = readContext(agent)

  const endedAt = account.clock.now()
  const { task = '', startedAt = endedAt } = agent
  const run = { agentId, agentName: nameOfAgent(account, agent), task, startedAt, endedAt, model: model ?? '' }
  const status = how === 'done' ? 'done' : 'cancelled'
  account.agentRuns.unshift({ ...run, status, durationMs: endedAt - startedAt })
  account.agentRuns.splice(RUNS_MAX)

  announce(account, agentDone({ agentId, ...outcome, at: endedAt, ...(chat && { chat }) }))
  makeIdle(agent)
  announceStatus(account, agent)
  if (usage) announce(account, { type: FRAME.USAGE, brain: thread, agentKind, model, ...usage })
  announceDashboard(account)
  if (!chat && linesOf(account).length === 0) account.missedWork = true
}

export function makeIdle(agent: AgentRow): void {
  Object.assign(agent, { busy: false, activity: undefined, task: undefined, startedAt: undefined })
  delete agent.compacting
}

export function setOnline(account: Account, computer: ComputerRow, online: boolean): void {
  computer.online = online
  for (const agent of computer.agents) agent.online = online
  announceDashboard(account)
}

export function removeComputer(account: Account, computer: ComputerRow): void {
  for (const agent of computer.agents) stopThread(account, threadOfAgent(agent))
  account.computers = account.computers.filter((other) => other !== computer)
  announceDashboard(account)
}

function announceStatus(account: Account, agent: AgentRow): void {
  agent.statusAt = account.clock.now()
  const { agentId, busy = false, activity, task, startedAt, statusAt } = agent
  announce(account, { type: FRAME.AGENT_STATUS, agentId, busy, activity, task, startedAt, statusAt })
}
