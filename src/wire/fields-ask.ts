/** Keeping every device's list of open questions true. */

import { frozen } from './frozen'
import type { Down } from './types'

export const ASK_DROP = 'ask_drop'
export const ASK_SYNC = 'ask_sync'

export const ASK_DROP_FIELDS = frozen(['type', 'reqId'])
export const ASK_SYNC_FIELDS = frozen(['type', 'reqIds'])

/** The most ids in one `ask_sync`. A list this long may have been cut, so its receiver removes nothing. */
export const ASK_SYNC_CAP = 64

/** Null without a real id: a device could only remove all its questions or none. */
export function askDrop(fields?: { reqId?: unknown } | null): Down<'ask_drop'> | null {
  return isId(fields?.reqId) ? { type: ASK_DROP, reqId: fields.reqId } : null
}

/** Always a frame: the empty list says that nothing waits any more. */
export function askSync(reqIds?: unknown): Down<'ask_sync'> {
  return { type: ASK_SYNC, reqIds: Array.isArray(reqIds) ? reqIds.filter(isId).slice(0, ASK_SYNC_CAP) : [] }
}

/** Whether a received `reqIds` names every open question, so that those missing from it may be removed. */
export function askSyncIsComplete(reqIds: unknown): boolean {
  return Array.isArray(reqIds) && reqIds.length < ASK_SYNC_CAP
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
