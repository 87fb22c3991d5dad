/** The connector's own words for a Codex turn that failed without any. Never inferred from an engine's wording. */

import type { CodedError } from '../types'

export function codexTurnNoMessage(): CodedError {
  return { code: 'codex_turn_no_message', detail: '', message: 'Codex turn failed without an error message.' }
}
