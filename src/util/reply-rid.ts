/** A reply reaches us twice, live and in the history. Its id, `rid`, says that the two are one. */

import { brainOf } from './brain-id'
import type { HistEntry } from './hist-entry'
import { asText } from './read'

type Identified = Pick<HistEntry, 'rid' | 'interim'>
type Reply = Pick<HistEntry, 'rid' | 'interim' | 'r' | 'brain'>

/** "" when there is none. What an agent says in the middle of its work is never a reply. */
export function replyRid(record: Identified): string {
  return record.interim ? '' : asText(record.rid)
}

export function sameReplyRid(a: Reply, b: Reply): boolean {
  const rid = replyRid(a)
  return rid !== '' && rid === replyRid(b) && a.r === 'cc' && b.r === 'cc' && brainOf(a) === brainOf(b)
}

/** False only for two records that are known to be different replies. */
export function compatibleReplyRid(a: Reply, b: Reply): boolean {
  return !replyRid(a) || !replyRid(b) || sameReplyRid(a, b)
}

/** Writes the server's fields into the local copy of the same reply, if there is one. Its thinking stays. */
export function claimReplyRid(
  local: readonly HistEntry[],
  incoming: HistEntry,
): { entry: HistEntry; changed: boolean } | undefined {
  const entry = local.find((one) => sameReplyRid(one, incoming))
  if (!entry) return undefined
  const news = entry.thinking ? { ...incoming, thinking: entry.thinking } : incoming
  let changed = Object.keys(news).some((field) => !sameValue(Reflect.get(entry, field), Reflect.get(news, field)))
  if (changed) Object.assign(entry, news)
  if (entry.seq && entry.pend) changed = delete entry.pend
  delete entry.cut
  return { entry, changed }
}

export function bindLiveReplyRid<Live extends Identified>(live: Live, frame: Identified): Live {
  if (replyRid(frame)) live.rid = frame.rid
  return live
}

/** Records a live reply that ended, unless the history has it already. False when it has no id to go by. */
export function persistLiveReplyRid(
  live: Identified & { urls: string[] },
  text: string,
  brain: string,
  local: readonly HistEntry[],
  pushHist: (entry: HistEntry) => void,
): boolean {
  if (!replyRid(live)) return false
  const entry: HistEntry = { r: 'cc', rid: live.rid, brain, kind: 'text', text }
  if (live.urls.length > 0) Object.assign(entry, { kind: 'voice', urls: [...live.urls] })
  if (!local.some((one) => sameReplyRid(one, entry))) pushHist(entry)
  return true
}

function sameValue(a: unknown, b: unknown): boolean {
  return a === b || (typeof a === 'object' && JSON.stringify(a) === JSON.stringify(b))
}
