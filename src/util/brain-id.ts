/**
 * Which thread an id names. The cloud assistant's arrives under several. They are folded where ids come in: with a
 * frame, a link, the shell or from storage. Behind that, one thread has one name, and `===` tells.
 */

import type { Dashboard, ThreadId } from '@/wire/types'

const MASTER_IDS = new Set(['assistant', 'orlavo', 'master'])
const AGENT_PREFIX = 'agent:'

let getDash: () => Partial<Dashboard> = () => ({})

export function initBrainId(dashAccessor: () => Partial<Dashboard>): void {
  getDash = dashAccessor
}

/** One of the cloud assistant's fixed ids, or the one that the latest dashboard gives it. */
export function isMasterId(id: ThreadId | null | undefined): boolean {
  return !!id && (MASTER_IDS.has(id) || id === getDash().master?.id)
}

/** For an id from outside: the thread's one name here, the same as the cloud's own. */
export function uKey(id: ThreadId | null | undefined): ThreadId {
  return !id || isMasterId(id) ? 'assistant' : id
}

/** Entries from before there were threads belong to the cloud assistant. */
export function brainOf(entry: { brain?: ThreadId }): ThreadId {
  return entry.brain || 'assistant'
}

export function agentThread(agentId: string): ThreadId {
  return AGENT_PREFIX + agentId
}

export function isAgentThread(thread: ThreadId | null | undefined): boolean {
  return thread?.startsWith(AGENT_PREFIX) === true
}

/** The bare id of an agent's thread; "" for every other thread. */
export function agentIdOf(thread: ThreadId | null | undefined): string {
  return thread?.startsWith(AGENT_PREFIX) ? thread.slice(AGENT_PREFIX.length) : ''
}
