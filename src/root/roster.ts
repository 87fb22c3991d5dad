/** Readings of the last dashboard: who is there, what they are called, and their models. */

import { isLoggedIn } from '@/app/account'
import { applyAgentNameOverrides, buildAssistantModel, detectedName, type RosterComputer } from '@/util/agent-normalize'
import { agentThread, isAgentThread } from '@/util/brain-id'
import { lastRowOf } from '@/util/brain-name'
import { asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { agentNameOverrides, modelDefByBrain, modelSelByBrain, root, usageByBrain } from './state'

export function getComputers(): RosterComputer[] {
  return isLoggedIn() ? applyAgentNameOverrides(buildAssistantModel(root.dash).computers, agentNameOverrides) : []
}

/** "" for an agent that nobody knows. */
export function getAgentName(agentId: string): string {
  const row = lastRowOf(agentThread(agentId))
  return agentNameOverrides[agentId] || (row ? detectedName(row) : '')
}

/** The model in force. That of an agent's last run is never passed off as its current one. */
export function modelOf(thread: ThreadId): string {
  const unchosen = isAgentThread(thread) ? modelDefByBrain[thread] : usageByBrain[thread]?.model
  return modelSelByBrain[thread]?.trim() || asText(unchosen).trim()
}
