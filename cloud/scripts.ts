/** Who answers a line: the assistant, an agent, or nobody. */

import type { ThreadId } from '@/wire/types'
import { agentAnswers, nobodyThere } from './agents'
import { assistantAnswers } from './assistant'
import { signedOut } from './connectors'
import { COMPACT_COMMAND, compactConversation } from './context'
import { type Account, ASSISTANT, agentOfThread } from './store'
import type { Script } from './turns'

export function scriptFor(account: Account, thread: ThreadId, text: string): Script {
  if (thread === ASSISTANT || account.members.has(thread)) return assistantAnswers
  const agent = agentOfThread(account, thread)
  if (!agent?.online) return nobodyThere
  if (agent.loginTrouble) return signedOut
  return text === COMPACT_COMMAND ? compactConversation : agentAnswers
}
