/** The mirror's small texts. A number that was not read is said to be unread, never 0. */

import { lookUp, t } from '@/i18n'
import { dotted } from '@/util/agent-label'
import { fmtElapsed } from '@/util/format'
import { asNumber, asRecord, asText } from '@/util/read'
import { readPair } from '@/util/readstate'
import { codeHealthReasonArgs, codeHealthReasonCode, codeHealthReasonEnglish } from '@/wire/code-health-reasons'
import type { Step } from './records'

const STEP_STATUSES = [
  ['queued', 'sm-idle'],
  ['offered', 'sm-wait'],
  ['accepted', 'sm-run'],
  ['dispatched', 'sm-run'],
  ['running', 'sm-run'],
  ['done', 'sm-done'],
  ['failed', 'sm-fail'],
  ['skipped', 'sm-skip'],
  ['needhuman', 'sm-warn'],
] as const

export function statusLook(status: string | undefined): { label: string; look: string } {
  const [name, look] = STEP_STATUSES.find(([known]) => known === status) ?? (['unknown', 'sm-idle'] as const)
  return { label: t(`sm.st.${name}`), look }
}

export function stepsText(done: number | undefined, total: number | undefined): string {
  return readPair(done, total) ? t('sm.steps_done', { done, total }) : t('read.steps_unread')
}

export function fmtAge(at: number | undefined, now: number): string {
  if (!at) return ''
  const minutes = Math.floor((now - at) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return t('sm.just_now')
  if (hours < 1) return t('sm.min_ago', { n: minutes })
  return hours < 24 ? t('sm.hr_ago', { n: hours }) : t('sm.day_ago', { n: Math.floor(hours / 24) })
}

export function stepDur({ status, startedAt, endedAt }: Step, now: number): string {
  const end = endedAt || (status === 'running' && now)
  return startedAt && end ? `${t('sm.elapsed')} ${fmtElapsed(end - startedAt)}` : ''
}

/** A check that did not list its long files is never taken to have found none. */
export function codeHealthLine(codeHealth: unknown): { text: string; look: string } | undefined {
  const report = asRecord(codeHealth)
  if (typeof report.ran !== 'boolean') return undefined
  if (!report.ran) {
    const reason = healthReason(report)
    return { text: reason ? t('sm.health.notrun_reason', { reason }) : t('sm.health.notrun'), look: 'sm-health-notrun' }
  }
  const scanned = asNumber(report.scannedFiles)
  const over = Array.isArray(report.oversized) ? report.oversized.length : undefined
  const text = dotted(
    scanned === undefined ? '' : t('sm.health.scanned', { n: scanned }),
    over === undefined ? '' : oversizedText(over, report),
  )
  return text ? { text, look: over ? 'sm-health-over' : '' } : undefined
}

function oversizedText(n: number, report: Record<string, unknown>): string {
  if (n === 0) return t('sm.health.ok')
  const limit = asNumber(report.limit)
  const count = limit === undefined ? t('sm.health.over_nolimit', { n }) : t('sm.health.over', { n, limit })
  const worst = asRecord(report.worst)
  const [path, lines] = [asText(worst.path), asNumber(worst.lines)]
  return path && lines !== undefined ? `${count}(${t('sm.health.worst', { path, lines })})` : count
}

/** A code whose numbers are missing gives way to the connector's own words. */
function healthReason({ reasonCode, reasonArgs, reason }: Record<string, unknown>): string {
  const code = codeHealthReasonCode(reasonCode)
  const english = codeHealthReasonEnglish(code, reasonArgs)
  if (!code || english.includes('{')) return asText(reason)
  return lookUp(`acw.check.reason.${code}`, codeHealthReasonArgs(code, reasonArgs)) || english
}
