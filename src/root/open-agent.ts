/** The agent behind the open thread, or behind the cloud assistant's thinking, and what can be set for it. */

import { activeBrain } from '@/app/thread'
import { chatHidden } from '@/ui/tabnav'
import { agentKindFamily } from '@/util/agent-kind'
import { type EngineRow, engineRowOf, findAgent } from '@/util/agent-normalize'
import { isUnavailable, normUnavailable, type Surface } from '@/util/agent-surfaces'
import { agentIdOf, agentThread, isAgentThread } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { getComputers } from './roster'
import { effortByBrain, root, unavailByBrain } from './state'

const EFFORT_LEVELS_MAX = 12

export function dashDelegatedBrain(): { on: boolean; key: ThreadId; name: string } {
  const { agentId, name } = root.dash.assistantBrain ?? {}
  return { on: Boolean(agentId), key: agentId ? agentThread(agentId) : 'assistant', name: asText(name) }
}

/** The thread whose engine runs the current turn. Only the cloud assistant's thinking can be somebody else's. */
export function effectiveBrainKey(): ThreadId {
  return activeBrain === 'assistant' ? dashDelegatedBrain().key : activeBrain
}

/** Whose usage the top bar shows. At home the thread that was open last no longer speaks for it. */
export function topBarBrainKey(): ThreadId {
  return chatHidden() ? dashDelegatedBrain().key : effectiveBrainKey()
}

/** The computer and the agent behind a thread. Ask at the moment of use: the open thread and the roster change. */
export function agentCtxOfBrain(thread: ThreadId): ReturnType<typeof findAgent> {
  return isAgentThread(thread) ? findAgent(getComputers(), agentIdOf(thread)) : undefined
}

export function loginRowOf(agentId: string): EngineRow | undefined {
  const found = findAgent(getComputers(), agentId)
  return found && engineRowOf(found.computer, found.agent)
}

/** Only an agent whose engine has a model catalogue can be given another model. */
export function modelSwitchApplies(thread: ThreadId): boolean {
  return isAgentThread(thread) && agentKindFamily(agentRowOf(thread)?.agentKind ?? '') !== undefined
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
