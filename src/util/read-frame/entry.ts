/** The shape of a history entry, from the service or from this device's storage. */

import type { CodeHealthReport, WorkSegment } from '@/wire/types'
import type { HistEntry } from '../hist-entry'
import { type Fields, flag, number, tableOf, text, textOrNumber, thread } from '../shape'

const WORK: Fields<WorkSegment> = {
  steps: [{ t: text, a: text, at: number, add: textOrNumber, del: textOrNumber, err: flag, u: text, x: text }],
  skipped: number,
  skippedBy: tableOf(number),
  ed: { f: number, x: number, add: number, del: number },
}

const LONG_FILE = { path: text, lines: number }

const CODE_REPORT: Fields<CodeHealthReport> = {
  ran: flag,
  scannedFiles: number,
  touchedOnly: flag,
  limit: number,
  oversized: [LONG_FILE],
  worst: LONG_FILE,
  reasonCode: text,
  reasonArgs: tableOf(number),
  reason: text,
}

/** A field that the cloud can add to a known message also needs its line in `fill`, in `util/hist-merge`. */
export const ENTRY: Fields<HistEntry> = {
  seq: number,
  ts: number,
  r: text,
  brain: thread,
  kind: text,
  text: text,
  t: text,
  cmid: text,
  rid: text,
  agentKind: text,
  url: text,
  urls: [text],
  name: text,
  mime: text,
  durSec: number,
  quote: { seq: number, ts: number, r: text, text: text, who: text },
  thinking: { text: text, truncated: flag },
  work: WORK,
  codeChecks: { reports: [{ report: CODE_REPORT }], truncated: flag },
  receipts: [{ k: text, t: text, at: number }],
  interim: flag,
  sys: flag,
  proactive: flag,
  pushWhat: text,
  recalled: number,
  edited: { text: text, at: number },
  delivered: flag,
  pend: flag,
  acked: number,
  wait: flag,
  fail: flag,
  cut: flag,
}
