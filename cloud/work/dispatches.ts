/** The cloud assistant hands a task to an agent. While it runs, any device can stop exactly this one. */

import { randomUUID } from 'node:crypto'
import { asText } from '@/util/read'
import { dispatchLive } from '@/wire/fields-dispatch'
import type { AgentRow, HelperLane, LiveDispatch } from '@/wire/types'
import { announceEntries } from '../history'
import type { Fields } from '../service'
import { announce, type Line } from '../socket/line'
import { type Account, ASSISTANT, addEntry, computerOf, nameOfAgent, threadOfAgent } from '../store'
import { startChore, stopThread } from '../turns'
import type { Turn } from '../turns/turn'
import { startBackground } from './background'

/**
 * What devices are shown of a running task, and the agent whose thread a cancel has to stop.
 */
export interface Dispatch {
  live: LiveDispatch
  agent: AgentRow
}

export interface Order {
  /** A few words that name it, and what the agent is told. */
  task: string
  words: string
  /** Gives the agent's report. */
  work(turn: Turn): Promise<string>
}

/** Left undone when the agent has something else to do. */
export function dispatch(account: Account, agent: AgentRow, { task, words, work }: Order): void {
  const who = computerOf(account, agent)?.name
  const live = { reqId: `job-${randomUUID()}`, task, who, at: account.clock.now() }
  const { agentId: aid, agentKind: k } = agent
  const lane: HelperLane = { i: 0, p: 0, l: words, t: task, st: 'running', startAt: live.at, aid, who, k }

  // The work runs as a chore in the agent's own thread, while the card and the closing message
  // belong to the assistant.
  startChore(account, threadOfAgent(agent), task, async (turn) => {
    const card = startBackground(account, { agentId: ASSISTANT, kind: 'agent', name: task, lanes: [lane] })
    let report = ''
    account.work.dispatches.set(live.reqId, { live, agent })
    announce(account, dispatchLive({ ...live, state: 'running' }))

    // The end of the turn is handled here, whether the work was finished or cut off. The report
    // tells the two apart, and an empty one counts as stopped.
    turn.signal.addEventListener('abort', () => {
      // Removing the id comes first: if it is already gone, no frame, card update or message
      // follows.
      if (!account.work.dispatches.delete(live.reqId)) return
      announce(account, dispatchLive({ ...live, state: 'gone' }))
      card.update(report ? { state: 'done', lanes: [{ ...lane, r: report }] } : { state: 'stopped' })
      const name = nameOfAgent(account, agent)
      const text = report ? `${name} is done: ${report}` : `${name} has stopped. “${task}” is not finished.`
      announceEntries(account, ASSISTANT, [addEntry(account, ASSISTANT, { text, proactive: true })])
    })
    // Kept before it is said, so that a turn which ends from here on is closed as done.
    report = await work(turn)
    turn.say(report)
  })
}

export function cancelDispatch({ account }: Line, { reqId }: Fields): void {
  const agent = account.work.dispatches.get(asText(reqId))?.agent
  // Stopping the thread is enough, since the abort listener in dispatch removes the entry and
  // tells the devices. An unknown or finished id does nothing.
  if (agent) stopThread(account, threadOfAgent(agent))
}
