/** The failures of a Codex compaction that the platform itself detects, as stable codes with English messages. */

import { frozen } from '../frozen'
import type { CodedError } from '../types'

type CompactCode = keyof typeof CODEX_COMPACT_EN

export const CODEX_COMPACT_EN = frozen({
  codex_compact_unavailable:
    'Codex native compaction is unavailable ({detail}). No conversation was started or changed.',
  codex_compact_needs_session: 'Codex native compaction needs an existing conversation. No conversation was started.',
  codex_compact_unsupported: 'This Codex program does not support native compaction. No conversation was changed.',
  codex_compact_start_failed: 'Codex native compaction could not start: {detail}',
  codex_compact_prepare_failed: 'Codex native compaction could not prepare the original conversation: {detail}',
  codex_compact_unconfirmed: 'Codex ended the turn without confirming native compaction completed.',
  codex_compact_request_failed: 'Compaction request failed',
})

/** The dictionary key of a known code. */
export function codexCompactErrorKey(code: unknown): string | null {
  return isCompactCode(code) ? `codexCompact.${code}` : null
}

export function codexCompactError(code: unknown, detail?: unknown): CodedError | null {
  if (!isCompactCode(code)) return null
  const text = typeof detail === 'string' ? detail : ''
  // Through a function, or a "$&" in the detail would be read as a pattern.
  return { code, detail: text, message: CODEX_COMPACT_EN[code].replaceAll('{detail}', () => text) }
}

function isCompactCode(code: unknown): code is CompactCode {
  return typeof code === 'string' && Object.hasOwn(CODEX_COMPACT_EN, code)
}
