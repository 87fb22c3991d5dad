/** How a connector puts one question to the user, and withdraws it. */

import { frozen } from './frozen'
import type { FromConnector } from './types'

export const CONNECTOR_ASK_ONCE = 'connector_ask_once'
export const CONNECTOR_ASK_CANCEL = 'connector_ask_cancel'

export const CONNECTOR_ASK_ONCE_FIELDS = frozen(['type', 'reqId', 'question', 'kind'])
export const CONNECTOR_ASK_CANCEL_FIELDS = frozen(['type', 'reqId'])

/** The user must act at the computer. A question without this kind asks for approval. */
export const ASK_KIND_HANDOFF = 'handoff'

const ID_MAX_CHARS = 120
const QUESTION_MAX_CHARS = 1200

/** An id is refused rather than shortened: cut, two requests could become one that a single cancel hits. */
export function validAskOnceId(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= ID_MAX_CHARS
}

export function connectorAskOnce(
  value?: { reqId?: unknown; question?: unknown; kind?: unknown } | null,
): FromConnector<'connector_ask_once'> | null {
  const { reqId, question, kind } = value ?? {}
  if (!validAskOnceId(reqId)) return null
  if (typeof question !== 'string' || !question.trim() || question.length > QUESTION_MAX_CHARS) return null
  return { type: CONNECTOR_ASK_ONCE, reqId, question, ...(kind === ASK_KIND_HANDOFF ? { kind } : {}) }
}

export function connectorAskCancel(reqId: unknown): FromConnector<'connector_ask_cancel'> | null {
  return validAskOnceId(reqId) ? { type: CONNECTOR_ASK_CANCEL, reqId } : null
}
