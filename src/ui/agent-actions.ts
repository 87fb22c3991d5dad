/** What the controls of an agent's work need in order to act: the way to the cloud, and the gate before it. */

import type { UpFrame } from '@/wire/types'

export interface AgentActions {
  /** True when the line took the frame and the person is still the same. A refusal is explained by the line itself. */
  send(frame: UpFrame): Promise<boolean>
  /** True when nobody is signed in; the sign-in has then been opened. */
  blockIfNotLoggedIn(): boolean
}

export let actions: AgentActions

export function initAgentActions(record: AgentActions): void {
  actions = record
}
