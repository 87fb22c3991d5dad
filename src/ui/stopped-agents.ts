/**
 * Which agents were stopped the last time that they worked. What they had said by then is no answer, so nothing may
 * call them done. Loading this module reads the stored times.
 */

import { local } from '@/net/storage'
import { agentThread, brainOf } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { asRecord } from '@/util/read'
import { clearTable, table } from '@/util/table'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { AgentRun, ThreadId } from '@/wire/types'
import { isNews } from './unseen'

const STOPPED_KEY = 'ew_stopped'
/** What a stopped agent was saying may be stored a moment after its end. */
const LAST_WORDS_MS = 300

/** When, on the cloud's clock. */
const stoppedAt = table(asRecord(local.getJson(STOPPED_KEY)))

export function wasStopped(thread: ThreadId): boolean {
  return thread in stoppedAt
}

export function noteStopped(thread: ThreadId, at: number): void {
  stoppedAt[thread] = at
  local.setJson(STOPPED_KEY, stoppedAt)
}

/** It works again, or has finished. */
export function forgetStopped(thread: ThreadId): void {
  if (!wasStopped(thread)) return
  delete stoppedAt[thread]
  local.setJson(STOPPED_KEY, stoppedAt)
}

/** What was said later is an answer, also when this device has not heard of its turn. */
export function noteSaid(entries: readonly HistEntry[]): void {
  for (const entry of entries) {
    const thread = brainOf(entry)
    if (isNews(entry) && (entry.ts ?? 0) > Number(stoppedAt[thread]) + LAST_WORDS_MS) forgetStopped(thread)
  }
}

/** How work ended while this device was away. The newest run comes first. */
export function takeAgentRuns(runs: readonly Partial<AgentRun>[]): void {
  const newest = new Map(runs.toReversed().map((run) => [agentThread(run.agentId ?? ''), run]))
  for (const [thread, { status, endedAt = 0 }] of newest) {
    if (endedAt < Number(stoppedAt[thread])) continue
    if (status === 'cancelled') noteStopped(thread, endedAt)
    else forgetStopped(thread)
  }
}

onWipe('unseen replies', () => {
  clearTable(stoppedAt)
  local.remove(STOPPED_KEY)
})
onThreadCleared(forgetStopped)
