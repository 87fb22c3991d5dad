/** Asking a computer what an agent's edits changed. The cloud passes both ways through and stores nothing. */

/** One table for connector, cloud and app. Counts for `ids`, `hunks` and `lines`; characters unless named otherwise. */
export const DIFF_CAPS = Object.freeze({
  ids: 20,
  id: 40,
  idTail: 12,
  reqId: 64,
  path: 300,
  hunks: 200,
  lines: 3000,
  lineChars: 2000,
  replyBytes: 786_432,
})

export const DIFF_FETCH_FIELDS = Object.freeze(['type', 'agentId', 'reqId', 'ids'] as const)
/** With a request id of the cloud's own: the app's does not travel on. */
export const DIFF_FETCH_CONN_FIELDS = Object.freeze(['type', 'reqId', 'ids'] as const)

export const DIFF_RESULT_FIELDS = Object.freeze(['type', 'agentId', 'reqId', 'status', 'reason?', 'items?'] as const)
export const DIFF_RESULT_STATUS = Object.freeze(['ok', 'rejected', 'timeout'] as const)
export const DIFF_REJECT_REASONS = Object.freeze(['bad_frame', 'rate_limited', 'offline', 'unsupported'] as const)

export const DIFF_ITEM_FIELDS = Object.freeze(['id', 'st', 'why?', 'path?', 'hunks?', 'cut?'] as const)
export const DIFF_ITEM_ST = Object.freeze(['ok', 'none', 'gone'] as const)
export const DIFF_NONE_WHY = Object.freeze(['agent', 'err'] as const)
/** First line and number of lines, in the old file and in the new. */
export const DIFF_HUNK_FIELDS = Object.freeze(['os', 'ol', 'ns', 'nl', 'lines'] as const)
