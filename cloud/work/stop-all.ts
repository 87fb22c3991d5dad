/** Stopping everything at once. The service only proposes it; a tap on one of the devices decides. */

import { randomUUID } from 'node:crypto'
import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Down, StopAllTask } from '@/wire/types'
import type { Fields } from '../service'
import { announce, type Line } from '../socket/line'
import { type Account, agentsOf, computerOf, nameOfAgent, threadOfAgent } from '../store'
import { deskOf, stopThread } from '../turns'

/**
 * The list as it stood when the question was put. An account holds one proposal at a time, in
 * work.proposal.
 */
export interface Proposal {
  confirmationId: string
  running: Stoppable[]
}

interface Stoppable extends StopAllTask {
  /** Aborted when it is over. */
  signal: AbortSignal
  stop(): void
}

const VALID_MS = 120_000

/** False when nothing is running. */
export function proposeStopAll(account: Account): boolean {
  const running = stoppables(account)
  if (running.length === 0) return false
  const proposal = { confirmationId: `stop-${randomUUID()}`, running }
  const createdAt = account.clock.now()
  // Has to come before the new proposal is stored: close takes the id from work.proposal, and
  // would otherwise withdraw the new one. With no earlier proposal it does nothing.
  close(account, 'superseded')
  account.work.proposal = proposal
  announce(account, {
    type: FRAME.STOP_ALL_CONFIRM,
    confirmationId: proposal.confirmationId,
    tasks: running.map(({ reqId, task, who, parent }) => ({ reqId, task, who, parent })),
    createdAt,
    expiresAt: createdAt + VALID_MS,
  })
  // The object itself is compared, so the timer of a proposal that was decided or replaced within
  // the two minutes cannot expire its successor.
  account.clock.after(VALID_MS, () => account.work.proposal === proposal && close(account, 'expired'))
  return true
}

export function decideStopAll({ account, send }: Line, frame: Fields): void {
  const confirmationId = asText(frame.confirmationId)
  const { proposal } = account.work
  // A tap on an outdated proposal ends up here. Only the device that sent it is told, and a
  // proposal that is open now stays open.
  if (proposal?.confirmationId !== confirmationId) {
    send({ type: FRAME.STOP_ALL_RESULT, confirmationId, status: 'unavailable' })
  } else if (frame.allow === true) {
    // Only what the person was shown, and only as far as it still runs.
    const stopped = proposal.running.filter(({ signal }) => !signal.aborted)
    // The filter has finished before the first stop runs, so a task that ends because another one
    // was stopped is still reported as stopped.
    for (const { stop } of stopped) stop()
    close(account, 'confirmed', stopped)
  } else close(account, 'cancelled')
}

/**
 * Only a confirmation passes `ended`; a proposal that was superseded, cancelled or has expired
 * reports an empty `stopped`.
 */
function close(account: Account, status: Down<'stop_all_result'>['status'], ended: Stoppable[] = []): void {
  const { work, clock } = account
  const confirmationId = work.proposal?.confirmationId
  if (!confirmationId) return
  work.proposal = undefined
  const stopped = ended.map(({ reqId }) => reqId)
  const result = { type: FRAME.STOP_ALL_RESULT, confirmationId, status, stopped, notStopped: [] }
  announce(account, result)
  // The result stays in stopResults for two minutes after it was announced. The timer deletes this
  // very object, so other results are untouched.
  work.stopResults.add(result)
  clock.after(VALID_MS, () => work.stopResults.delete(result))
}

/** Each agent's turn, and below it what the agent has running in the background. */
function stoppables(account: Account): Stoppable[] {
  return agentsOf(account).flatMap((agent) => {
    const thread = threadOfAgent(agent)
    const who = `${nameOfAgent(account, agent)} · ${computerOf(account, agent)?.name}`
    const { turn } = deskOf(account, thread)
    // Ties background tasks to the turn above them: with turn id 7 the turn is listed as "turn-7"
    // and each task names that as its parent. Without a turn the parent is empty, as it is for a
    // turn itself.
    const parent = turn ? `turn-${turn.id}` : ''
    const list: Stoppable[] = []
    if (turn) {
      const stop = () => stopThread(account, thread)
      list.push({ reqId: parent, task: agent.task ?? '', who, parent: '', signal: turn.ended.signal, stop })
    }
    for (const { task, signal, update } of account.work.background) {
      // The background set is shared by all agents of the account, so each agent picks out its own
      // tasks that have not ended.
      if (task.agentId !== agent.agentId || signal.aborted) continue
      list.push({ reqId: task.hid, task: task.name, who, parent, signal, stop: () => update({ state: 'stopped' }) })
    }
    return list
  })
}
