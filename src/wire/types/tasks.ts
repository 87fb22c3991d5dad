/** The records that travel between the cloud and a connector inside their frames. */

import type * as F from '../fields'
import type { AGENT_ACTION, ORCH_STEP_STATUS, PERM } from '../frames'
import type { Bare, Listed, OneOf } from './listed'

export type AgentAction = OneOf<typeof AGENT_ACTION>
export type Perm = OneOf<typeof PERM>
export type StepStatus = OneOf<typeof ORCH_STEP_STATUS>
export type AbortOrigin = OneOf<typeof F.ABORT_ORIGINS>

/** `set_computer_agent` on both its legs: the action picks the further fields. */
export type AgentRequest = Listed<typeof F.SET_COMPUTER_AGENT_BASE, { action: AgentAction }> &
  { [A in AgentAction]: { action: A } & ActionFields<A> }[AgentAction]

type ByAction = typeof F.SET_COMPUTER_AGENT_BY_ACTION
type ActionFields<A extends AgentAction> =
  Listed<ByAction[A]> extends infer Fields
    ? { [K in keyof Fields]: K extends keyof ActionValues ? ActionValues[K] : Fields[K] }
    : Bare

interface ActionValues {
  perm: Perm
  lead: boolean
  mode: 'link'
}

/** A file that travels inside its frame. */
export interface InlineFile {
  name: string
  mime: string
  dataB64: string
}

/** Tells the agent where it was called from and where its reply goes. Read it through `runtimeMetaOf`. */
export interface RuntimeMeta {
  origin?: unknown
  mode?: unknown
  replyChannel?: string
  agentKind?: string
  cwd?: string
  acceptance?: unknown
  runtimePolicy?: unknown
}

export type ExecutionReceipt = Listed<
  typeof F.EXECUTION_RECEIPT_FIELDS,
  {
    executed: OneOf<typeof F.EXECUTION_RECEIPT_EXECUTED>
    effectClass?: 'read_only' | 'idempotent_write' | 'unknown_write' | 'release' | 'unknown'
  }
>

export interface TokenCounts {
  input_tokens?: number
  output_tokens?: number
  cache_read_input_tokens?: number
  cache_creation_input_tokens?: number
}

/** A failure as a connector's `error` frame carries it; `message` is the English fallback for `code`. */
export interface CodedError {
  code: string
  detail: string
  message: string
}
