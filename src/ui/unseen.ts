/**
 * Which threads hold a reply that the user has not seen; the chat list draws a dot for each.
 * Loading this module reads the stored marks.
 */

import { local } from '@/net/storage'
import { entryUrls, type HistEntry, shownText } from '@/util/hist-entry'
import { histSeqOf } from '@/util/hist-merge'
import { asRecord } from '@/util/read'
import { clearTable, table } from '@/util/table'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'

interface Newest {
  seq: number
  ts: number
}

const UNSEEN_KEY = 'ew_unseen'
const REPLY = 1
/** Only the app's own notices are new: the list must not say that the assistant spoke. */
const NOTICE_ONLY = 'n'

const marks = table(stored())

export function isUnseen(thread: ThreadId): boolean {
  return Boolean(marks[thread])
}

export function unseenNoticeOnly(thread: ThreadId): boolean {
  return marks[thread] === NOTICE_ONLY
}

/** True when the thread's row must change. A reply's mark is never lowered. */
export function markUnseen(thread: ThreadId, noticeOnly = false): boolean {
  const wanted = noticeOnly ? NOTICE_ONLY : REPLY
  if (marks[thread] === REPLY || marks[thread] === wanted) return false
  marks[thread] = wanted
  local.setJson(UNSEEN_KEY, marks)
  return true
}

/** True when there was a mark. */
export function clearUnseen(thread: ThreadId): boolean {
  if (!isUnseen(thread)) return false
  delete marks[thread]
  local.setJson(UNSEEN_KEY, marks)
  return true
}

/** Another tab of this browser has set or taken away a mark. */
export function onUnseenElsewhere(changed: () => void): void {
  addEventListener('storage', ({ key }) => {
    if (key !== UNSEEN_KEY) return
    clearTable(marks)
    Object.assign(marks, stored())
    changed()
  })
}

export function resetUnseen(): void {
  clearTable(marks)
  local.remove(UNSEEN_KEY)
}
onWipe('unseen replies', resetUnseen)
onThreadCleared(clearUnseen)

/**
 * The threads to which a history pass brought something newer than all they had. Those whose only news are the app's
 * notices are also added to `noticeOnly`. The first sync of an empty device marks nothing: every thread would light up.
 */
export function freshReplyThreads(
  before: readonly HistEntry[],
  landed: readonly HistEntry[],
  threadOf: (entry: HistEntry) => ThreadId,
  noticeOnly?: Set<ThreadId>,
): ThreadId[] {
  const news = landed.filter(isNews)
  if (before.length === 0 || news.length === 0) return []
  const newest = newestPerThread(before, threadOf)
  const fresh = news.filter((entry) => isNewer(entry, newest.get(threadOf(entry))))
  const threads = [...new Set(fresh.map(threadOf))]
  const answered = new Set(fresh.filter((entry) => entry.kind !== 'notice').map(threadOf))
  for (const thread of threads) if (!answered.has(thread)) noticeOnly?.add(thread)
  return threads
}

function stored(): Record<string, unknown> {
  return asRecord(local.getJson(UNSEEN_KEY))
}

/** A finished reply, or a notice that reports how background work ended. */
export function isNews(entry: HistEntry): boolean {
  if (entry.r !== 'cc' || entry.interim || isMereWork(entry)) return false
  return entry.kind !== 'notice' || Boolean(entry.pushWhat || entry.proactive)
}

/** The steps that no answer followed, as when the agent was stopped. */
function isMereWork(entry: HistEntry): boolean {
  return Boolean(entry.work) && !shownText(entry).trim() && entryUrls(entry).length === 0
}

function newestPerThread(entries: readonly HistEntry[], threadOf: (entry: HistEntry) => string): Map<string, Newest> {
  const newest = new Map<string, Newest>()
  for (const entry of entries) {
    const thread = threadOf(entry)
    const { seq = 0, ts = 0 } = newest.get(thread) ?? {}
    newest.set(thread, { seq: Math.max(seq, histSeqOf(entry)), ts: Math.max(ts, entry.ts || 0) })
  }
  return newest
}

function isNewer(entry: HistEntry, newest?: Newest): boolean {
  if (!newest) return true
  const seq = histSeqOf(entry)
  return seq > 0 && newest.seq > 0 ? seq > newest.seq : (entry.ts || 0) > newest.ts
}
