/**
 * Which typed lines and sent files the cloud surely lacks, judged by a new connection's first full history.
 * In doubt a line is left alone: a wrong red mark invites the user to say the same thing twice.
 */

import { idOf, isMediaKind, timeOf } from '@/viewcore/chat-list'
import type { RemovedEntry } from '@/wire/types'
import { brainOf } from './brain-id'
import { type HistEntry, trimmedText, urlTail } from './hist-entry'
import { histSeqOf } from './hist-merge'
import { textAsServerKeeps } from './kept-text'

interface Snapshot {
  entries: readonly HistEntry[]
  /** When the connection came up, on the device's clock. The fate of later lines is still open. */
  readyAt: number
  /** How far the cloud's clock is ahead of the device's. */
  skewMs: number
}

/** The history is cut at some length; a line this much older than its oldest entry may lie beyond the cut. */
const HISTORY_MARGIN_MS = 10 * 60_000
/** Between the moment at which the cloud takes an input and that at which we hear of it. */
const ACK_DELAY_MS = 60_000
const CLOCK_ERROR_MS = 2000

export function lostLines(local: readonly HistEntry[], { entries: history, readyAt, skewMs }: Snapshot): HistEntry[] {
  const open = local.filter(
    (entry) => entry.kind && isLineOrFile(entry) && isUnconfirmed(entry) && !entry.acked && !entry.fail && !entry.wait,
  )
  if (open.length === 0) return []

  const kept = new Set(history.filter((entry) => entry.r === 'me' && isLineOrFile(entry)).map(identity))
  // Infinite when no entry has a time: such a history proves nothing.
  const coveredFrom = Math.min(...history.map(({ ts }) => ts || Infinity)) - HISTORY_MARGIN_MS - skewMs
  return open.filter((line) => line.ts && line.ts >= coveredFrom && line.ts < readyAt && !kept.has(identity(line)))
}

/**
 * The inputs that were deleted on another device before this one learnt their numbers. A deletion mark names the moment
 * at which the cloud took the input, and that lies shortly before we heard of it.
 */
export function deletedUnnumbered(
  local: readonly HistEntry[],
  marks: readonly Partial<RemovedEntry>[],
  skewMs: number,
): HistEntry[] {
  const open = local.filter((entry) => entry.acked && isUnconfirmed(entry))
  const known = new Set(open.length > 0 ? local.map(idOf) : [])
  const deleted: HistEntry[] = []
  for (const mark of marks.filter((mark) => !known.has(idOf(mark)))) {
    const takenAt = timeOf(mark) - skewMs
    const isCandidate = (entry: HistEntry) => {
      const { acked = 0, ts = 0 } = entry
      return (
        !deleted.includes(entry) &&
        brainOf(entry) === brainOf(mark) &&
        takenAt <= acked + CLOCK_ERROR_MS &&
        takenAt >= Math.max(ts, acked - ACK_DELAY_MS) - CLOCK_ERROR_MS
      )
    }
    const distance = ({ acked = 0 }: HistEntry) => Math.abs(acked - takenAt)
    const [nearest] = open.filter(isCandidate).sort((a, b) => distance(a) - distance(b))
    if (nearest) deleted.push(nearest)
  }
  return deleted
}

/** The user's own input, which no history of the cloud has claimed yet. */
export function isUnconfirmed(entry: HistEntry): boolean {
  return entry.r === 'me' && Boolean(entry.pend) && !histSeqOf(entry)
}

function isLineOrFile({ kind = 'text' }: HistEntry): boolean {
  return kind === 'text' || isMediaKind(kind)
}

/** A file by where it lies, a line by its words in their thread. */
function identity(entry: HistEntry): string {
  if (isMediaKind(entry.kind)) return urlTail(entry.url)
  return `${brainOf(entry)}|${textAsServerKeeps(trimmedText(entry))}`
}
