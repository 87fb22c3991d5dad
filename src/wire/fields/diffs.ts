/** Asking a computer what an agent's edits changed. The cloud passes both ways through and stores nothing. */

import { frozen } from '../frozen'

/** One table for connector, cloud and app. Counts for `ids`, `hunks` and `lines`; characters unless named otherwise. */
export const DIFF_CAPS = frozen({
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

export const DIFF_FETCH_FIELDS = frozen(['type', 'agentId', 'reqId', 'ids'])
/** With a request id of the cloud's own: the app's does not travel on. */
export const DIFF_FETCH_CONN_FIELDS = frozen(['type', 'reqId', 'ids'])

export const DIFF_RESULT_FIELDS = frozen(['type', 'agentId', 'reqId', 'status', 'reason?', 'items?'])
export const DIFF_RESULT_STATUS = frozen(['ok', 'rejected', 'timeout'])
export const DIFF_REJECT_REASONS = frozen(['bad_frame', 'rate_limited', 'offline', 'unsupported'])

export const DIFF_ITEM_FIELDS = frozen(['id', 'st', 'why?', 'path?', 'hunks?', 'cut?'])
export const DIFF_ITEM_ST = frozen(['ok', 'none', 'gone'])
export const DIFF_NONE_WHY = frozen(['agent', 'err'])
/** First line and number of lines, in the old file and in the new. */
export const DIFF_HUNK_FIELDS = frozen(['os', 'ol', 'ns', 'nl', 'lines'])
