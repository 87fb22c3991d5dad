/**
 * Finds out what became of a typed line when the connection changed under it: the first full history of each
 * connection is the judge. Voice messages have theirs in `voice-uplink`, which comes after the first screen.
 */

import { thisConn } from '@/net/conn-epoch'
import { outboxAfterSnapshot, outboxHas, outboxIdOf } from '@/net/outbox'
import type { HistEntry } from '@/util/hist-entry'
import { histSeqOf } from '@/util/hist-merge'
import { isUnconfirmed, lostLines } from '@/util/lost-lines'
import { serverSkew } from '@/util/server-clock'
import type { WireEntry } from '@/wire/types'
import { hist } from '../thread'
import { setMark } from './mark'

/** The outbox resends what it safely can; what it cannot, and the cloud lacks, gets the red mark. */
export function judgeTextsAfterSnapshot(entries: readonly WireEntry[]): void {
  const caredFor = outboxAfterSnapshot(entries)
  // An empty history proves nothing by itself. A record that was never acknowledged, and is not resent, does.
  const lost =
    entries.length > 0
      ? lostLines(hist, { entries, readyAt: thisConn().readyAt, skewMs: serverSkew() })
      : hist.filter((entry) => isUnconfirmed(entry) && isHeld(entry))
  // A file without a record of its own went with a spoken message, or has its mark on the last one of its batch.
  const mayBeMarked = (entry: HistEntry) => entry.kind === 'text' || isHeld(entry)
  markFailed([...lost.filter((entry) => mayBeMarked(entry) && !caredFor.has(outboxIdOf(entry))), ...orphanedLines()])
}

/** A line whose outbox record is gone must stop promising that it will be sent. */
export function markOrphanedLines(): void {
  markFailed(orphanedLines())
}

function orphanedLines(): HistEntry[] {
  return hist.filter((entry) => entry.wait && !histSeqOf(entry) && !isHeld(entry))
}

function isHeld(entry: HistEntry): boolean {
  return outboxHas(outboxIdOf(entry))
}

function markFailed(lines: HistEntry[]): void {
  for (const line of lines) setMark(line, 'fail')
}
