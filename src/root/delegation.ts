/** The cloud assistant's conversation can stay where it is while an agent does its thinking. The dashboard says who. */

import { blockIfNotLoggedIn } from '@/app/account'
import { showOnboarding } from '@/app/onboard'
import { wsSendConfirmed } from '@/net/ws'
import { buildAssistantModel } from '@/util/agent-normalize'
import { FRAME } from '@/wire/frames'
import { root } from './state'

/** How long a computer is watched for the agent that the user went to add. */
const LOCAL_BRAIN_WAIT_MS = 90_000

/** A cloud that can delegate always sends the field, if only as null. */
export function delegationSupported(): boolean {
  return 'assistantBrain' in root.dash
}

/** Without an agent the cloud thinks for itself again. Nothing changes here until a dashboard says so. */
export function setAssistantBrain(agentId: string | null): void {
  if (!blockIfNotLoggedIn()) void wsSendConfirmed({ type: FRAME.SET_ASSISTANT_BRAIN, agentId: agentId || null })
}

/** Shows how to add an agent, and watches that computer: the next new agent on it is to do the thinking. */
export function bindNewLocalBrain(computerId: string): void {
  const known = agentIdsOn(computerId)
  if (!known) return
  root.pendingLocalBrain = { computerId, known: new Set(known), at: Date.now() }
  showOnboarding()
}

/** A cloud that cannot delegate is asked nothing, and no switch is claimed. */
export function checkPendingLocalBrain(): void {
  const watch = root.pendingLocalBrain
  if (!watch) return
  if (Date.now() - watch.at > LOCAL_BRAIN_WAIT_MS) {
    root.pendingLocalBrain = null
    return
  }
  const newcomer = agentIdsOn(watch.computerId)?.find((agentId) => agentId && !watch.known.has(agentId))
  if (!newcomer) return
  root.pendingLocalBrain = null
  if (delegationSupported()) setAssistantBrain(newcomer)
}

function agentIdsOn(computerId: string): string[] | undefined {
  const computer = buildAssistantModel(root.dash).computers.find((one) => one.computerId === computerId)
  return computer?.agents.map(({ agentId }) => agentId)
}
