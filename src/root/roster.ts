/** Readings of the last dashboard: who is there, what they are called, and whose brain runs a thread. */

import { isLoggedIn } from '@/app/account'
import { activeBrain } from '@/app/thread'
import { agentKindLabel } from '@/util/agent-kind'
import { applyAgentNameOverrides, buildAssistantModel, type RosterComputer } from '@/util/agent-normalize'
import { agentThread, isAgentThread, uKey } from '@/util/brain-id'
import { asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { agentNameOverrides, modelDefByBrain, modelSelByBrain, root, usageByBrain } from './state'

export function getComputers(): RosterComputer[] {
  return isLoggedIn() ? applyAgentNameOverrides(buildAssistantModel(root.dash).computers, agentNameOverrides) : []
}

/** "" for an agent that nobody knows. */
export function getAgentName(agentId: string): string {
  const row = root.dashAgents.find((agent) => agent.agentId === agentId)
  return agentNameOverrides[agentId] || (row ? asText(row.name) || agentKindLabel(row.agentKind) : '')
}

/** The model in force. That of an agent's last run is never passed off as its current one. */
export function modelOf(thread: ThreadId): string {
  const key = uKey(thread)
  const unchosen = isAgentThread(key) ? modelDefByBrain[key] : usageByBrain[key]?.model
  return modelSelByBrain[key]?.trim() || asText(unchosen).trim()
}

/** Whose usage the top bar shows. At home the thread that was open last no longer speaks for it. */
export function topBarBrainKey(): ThreadId {
  return delegatedBrain() || (document.body.dataset.homeIdle ? 'assistant' : activeBrain)
}

/** The agent that does the cloud assistant's thinking, or "". */
function delegatedBrain(): ThreadId {
  const agentId = root.dash.assistantBrain?.agentId
  return agentId ? agentThread(agentId) : ''
}
