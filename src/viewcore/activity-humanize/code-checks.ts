/** The connector's reports on over-long code files, in words. A check that did not say is never taken for "none". */

import { asList, asNumber, asRecord, asText } from '@/util/read'
import { CODE_HEALTH_REASON_ARGS, codeHealthReasonArgs, codeHealthReasonCode } from '@/wire/code-health-reasons'
import { say } from './texts'

const REPORTS_MAX = 8
const FILES_MAX = 20
const PATH_MAX = 300
const REASON_MAX = 200

export function codeChecksView(codeChecks: unknown): { head: string; lines: string[] } | null {
  const { reports: given, truncated } = asRecord(codeChecks)
  const reports = asList(given)
  // A report's number is its position in the list given, so one that is passed over leaves a gap:
  // if the first of two is unusable, the other is still "Report 2".
  const lines = reports.slice(0, REPORTS_MAX).flatMap((holder, at) => {
    const report = asRecord(asRecord(holder).report)
    if (typeof report.ran !== 'boolean') return []
    const body = report.ran ? findings(report) : [whyNot(report)]
    return reports.length > 1 ? [say('acw.check.report', { n: at + 1 }), ...body] : body
  })
  // Tested before the closing remark is added, so unusable reports alone never make a card that
  // holds nothing but that remark.
  if (lines.length === 0) return null
  if (truncated || reports.length > REPORTS_MAX) lines.push(say('acw.check.partial', { n: REPORTS_MAX }))
  return { head: say('acw.check.head'), lines }
}

function findings({ scannedFiles, touchedOnly, limit, oversized }: Record<string, unknown>): string[] {
  const lines: string[] = []
  if (typeof scannedFiles === 'number') lines.push(say('acw.check.files', { n: scannedFiles }))
  if (touchedOnly === true) lines.push(say('acw.check.touched'))
  if (typeof limit === 'number') lines.push(say('acw.check.limit', { n: limit }))
  if (!Array.isArray(oversized)) return lines

  const listed = oversized.slice(0, FILES_MAX).map(asRecord)
  // Counts what is listed, so 30 oversized files are announced as 20. Entries without a usable
  // path or length are included, though they get no line below.
  lines.push(listed.length > 0 ? say('acw.check.over', { n: listed.length }) : say('acw.check.ok'))
  for (const file of listed) {
    const length = asNumber(file.lines)
    if (typeof file.path !== 'string' || length === undefined) continue
    lines.push(say('acw.check.worst', { path: file.path.slice(0, PATH_MAX), lines: length }))
  }
  return lines
}

function whyNot(report: Record<string, unknown>): string {
  const reason = checkReason(report)
  return reason ? say('acw.check.notrun_reason', { reason }) : say('acw.check.notrun')
}

/** A code whose numbers are missing gives way to the connector's own words: no placeholder reaches the screen. */
function checkReason({ reasonCode, reasonArgs, reason }: Record<string, unknown>): string {
  const code = codeHealthReasonCode(reasonCode)
  const numbers = codeHealthReasonArgs(code, reasonArgs) ?? {}
  // A code that needs no numbers passes, because `every` is true of an empty list. For `timeout`
  // without its `ms` the test fails, and the connector's reason is shown, cut to 200 characters;
  // if that is empty too, `whyNot` uses the sentence without a reason.
  const usable = code && (CODE_HEALTH_REASON_ARGS[code] ?? []).every((name) => name in numbers)
  return usable ? say(`acw.check.reason.${code}`, numbers) : asText(reason).slice(0, REASON_MAX)
}
