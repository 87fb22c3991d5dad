/** Whose mail to other agents pops up as a card. It lands in the feed either way. */

import { asRecord } from '@/util/read'
import { local } from './storage'

const PREFS_KEY = 'ew_agent_notify_prefs'

/** A sender who cannot be told is not held back. */
export function isAgentNotifyEnabled(agentId: string | undefined): boolean {
  return !agentId || asRecord(local.getJson(PREFS_KEY))[agentId] !== false
}

export function setAgentNotifyEnabled(agentId: string, enabled: boolean): void {
  if (agentId) local.setJson(PREFS_KEY, { ...asRecord(local.getJson(PREFS_KEY)), [agentId]: enabled })
}
