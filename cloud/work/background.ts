/** Tasks that go on after a turn has ended. Every change is announced as a whole snapshot. */

import { asText } from '@/util/read'
import { agentHelper, helperStopResult } from '@/wire/builders'
import type { Down, HelperState, HelperTask } from '@/wire/types'
import type { Fields } from '../service'
import { announce, type Line } from '../socket/line'
import { type Account, agentsOf } from '../store'

export interface Background {
  task: HelperTask
  /** Aborted once the task has ended, in whatever way. */
  signal: AbortSignal
  update(change: Partial<HelperTask>): void
}

export type TaskDraft = Pick<HelperTask, 'agentId' | 'kind' | 'name'> & Partial<HelperTask>

/** As many as one sync carries. */
const KEPT = 60

export function isLive(state: HelperState): boolean {
  return state === 'running' || state === 'queued'
}

export function startBackground(account: Account, draft: TaskDraft): Background {
  const { work, clock } = account
  const ended = new AbortController()
  const hid = `task-${++account.lastTask}`
  // The draft comes last, so it can replace these defaults, such as a queued state instead of
  // running.
  const task: HelperTask = { hid, state: 'running', at: 0, startAt: clock.now(), ...draft }

  function update(change: Partial<HelperTask>): void {
    // The first ending is final: a stopped task cannot turn to done later, and after a restart
    // nothing more is announced.
    if (background.signal.aborted) return
    // Each change gets a later time than the one before, even when the clock stands still: a
    // second change at 5000 is marked 5001.
    const at = Math.max(clock.now(), task.at + 1)
    Object.assign(task, change, { at })
    if (!isLive(task.state)) {
      ended.abort()
      task.endAt ??= at
      // Lanes that are still live end with the task and take its state; a lane that ended earlier
      // keeps its own.
      task.lanes &&= task.lanes.map((lane) => (isLive(lane.st) ? { ...lane, st: task.state, endAt: at } : lane))
    }
    // Later updates change the task object in place, so a copy goes out.
    announce(account, agentHelper(structuredClone(task)))
  }

  const background = { task, update, signal: AbortSignal.any([ended.signal, work.ended.signal]) }
  work.background = [...work.background, background].slice(-KEPT)
  // Announces the new task. It has to come after background is assigned, because update reads its
  // signal.
  update({})
  return background
}

/** A new conversation begins without the old one's tasks, and nobody hears of them again. */
export function forgetBackground({ work }: Account, agentId: string): void {
  const old = work.background.filter(({ task }) => task.agentId === agentId)
  // Tasks that had already ended ignore this, so they keep their state and end time.
  for (const { update } of old) update({ state: 'stopped' })
  work.background = work.background.filter((one) => !old.includes(one))
}

export function stopBackground({ account, send }: Line, frame: Fields): void {
  const [agentId, hid] = [asText(frame.agentId), asText(frame.hid)]
  const answer = (result: Omit<Down<'helper_stop_result'>, 'type' | 'agentId' | 'hid'>) =>
    send(helperStopResult({ agentId, hid, ...result }))
  const agent = agentsOf(account).find((row) => row.agentId === agentId)
  const found = account.work.background.find(({ task }) => task.agentId === agentId && task.hid === hid)

  if (!agent?.online) answer({ status: 'rejected', reason: 'offline' })
  else if (!found) answer({ status: 'not_found' })
  else {
    // Answered before the update, which aborts the signal; the other way round, the answer would
    // be "ended" each time.
    answer({ status: found.signal.aborted ? 'ended' : 'stopped' })
    found.update({ state: 'stopped' })
  }
}
