/** Readings of the last dashboard: who is there, what they are called, and what they can do. */

import { isLoggedIn } from '@/app/account'
import { activeBrain } from '@/app/thread'
import { agentKindFamily } from '@/util/agent-kind'
import {
  applyAgentNameOverrides,
  buildAssistantModel,
  detectedName,
  type EngineRow,
  engineRowOf,
  findAgent,
  type RosterComputer,
} from '@/util/agent-normalize'
import { isUnavailable, normUnavailable, type Surface } from '@/util/agent-surfaces'
import { agentIdOf, isAgentThread } from '@/util/brain-id'
import { akindOf } from '@/util/brain-name'
import { asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { effectiveBrainKey } from './delegation'
import {
  agentNameOverrides,
  effortByBrain,
  modelDefByBrain,
  modelSelByBrain,
  root,
  unavailByBrain,
  usageByBrain,
} from './state'

const EFFORT_LEVELS_MAX = 12

export function getComputers(): RosterComputer[] {
  return isLoggedIn() ? applyAgentNameOverrides(buildAssistantModel(root.dash).computers, agentNameOverrides) : []
}

/** "" for an agent that nobody knows. */
export function getAgentName(agentId: string): string {
  const row = root.dashAgents.find((agent) => agent.agentId === agentId)
  return agentNameOverrides[agentId] || (row ? detectedName(row) : '')
}

/** The computer and the agent behind a thread. Ask at the moment of use: the open thread and the roster change. */
export function agentCtxOfBrain(thread: ThreadId): ReturnType<typeof findAgent> {
  return isAgentThread(thread) ? findAgent(getComputers(), agentIdOf(thread)) : undefined
}

export function loginRowOf(agentId: string): EngineRow | undefined {
  const found = findAgent(getComputers(), agentId)
  return found && engineRowOf(found.computer, found.agent)
}

/** The model in force. That of an agent's last run is never passed off as its current one. */
export function modelOf(thread: ThreadId): string {
  const unchosen = isAgentThread(thread) ? modelDefByBrain[thread] : usageByBrain[thread]?.model
  return modelSelByBrain[thread]?.trim() || asText(unchosen).trim()
}

/** Only an agent whose engine has a model catalogue can be given another model. */
export function modelSwitchApplies(thread: ThreadId): boolean {
  return isAgentThread(thread) && agentKindFamily(akindOf(thread)) !== undefined
}

/** The agent of that thread, or whoever does the open thread's thinking, has no true source for `surface`. */
export function agentUnavailNow(surface: Surface, thread = effectiveBrainKey()): boolean {
  return isUnavailable(normUnavailable(unavailByBrain[thread]), surface)
}

/** The thinking depths of the open thread itself, also while another does its thinking. */
export function effortCapsNow() {
  const effort = effortByBrain[activeBrain]
  if (!effort) return null
  return {
    supported: effort.supported.slice(0, EFFORT_LEVELS_MAX).map(String),
    default: asText(effort.default) || null,
  }
}
