/** The limit windows of an engine's subscription. A figure that is old, or from before a reset, is left out. */

import { t } from '@/i18n'
import { asNumber, asText, recordsIn } from '@/util/read'
import type { EngineQuota } from '@/wire/types'
import { limitTone, pctText, planTitle, resetText, type Tone } from './words'

export interface PlanPart {
  /** "na": the sheet has no such section. */
  state: 'ok' | 'unread' | 'na'
  title: string
  rows: PlanRow[]
  note?: string
}

export interface PlanRow {
  label: string
  session: boolean
  pct: number
  tone: Tone
  text: string
  reset: string
}

type Limit = Partial<NonNullable<EngineQuota['limits']>[number]>

const STALE_MS = 300_000
const EMAIL_MAX_CHARS = 200

/** `dashAt` is when the dashboard with this quota came, 0 when that is not known. */
export function planPart(quota: EngineQuota, dashAt: number, now: number): PlanPart {
  const sinceDash = dashAt ? Math.max(now - dashAt, 0) : 0
  const ageMs = asNumber(quota.ageMs)
  const stale = ageMs !== undefined && ageMs + sinceDash > STALE_MS
  const rows = stale ? [] : limitsOf(quota).flatMap((limit) => rowOf(limit, now) ?? [])
  return { state: rows.length > 0 ? 'ok' : 'unread', title: titleOf(quota), rows }
}

/** Older connectors know two windows only. */
function limitsOf({ limits, fiveHour, sevenDay }: EngineQuota): Limit[] {
  const listed = recordsIn(limits)
  if (listed.length > 0) return listed
  return [
    { kind: 'session', pct: fiveHour?.util, resets: fiveHour?.resets },
    { kind: 'weekly_all', pct: sevenDay?.util, resets: sevenDay?.resets },
  ]
}

function rowOf(limit: Limit, now: number): PlanRow | undefined {
  const pct = asNumber(limit.pct)
  if (pct === undefined || Date.parse(asText(limit.resets)) <= now) return undefined
  const session = limit.kind === 'session' || limit.group === 'session'
  return {
    label: labelOf(limit, session),
    session,
    pct,
    tone: limitTone(pct),
    text: pctText(pct),
    // Only the sheet words it: a page's first clock is dear, and the ring is drawn while a thread opens.
    get reset() {
      return resetText(limit.resets, now)
    },
  }
}

function labelOf(limit: Limit, session: boolean): string {
  const weekly = asText(limit.kind).startsWith('weekly')
  const name = asText(limit.name)
  if (session && !weekly) return t('ring.row.session')
  if (limit.kind === 'weekly_all') return t('ring.row.weekly_all')
  if (weekly || limit.group === 'weekly') return name ? t('ring.row.weekly_named', { name }) : t('ring.row.weekly')
  return name || t('ring.row.other')
}

function titleOf(quota: EngineQuota): string {
  const plan = planTitle(quota.plan, quota.tier)
  const email = asText(quota.account?.email).trim().slice(0, EMAIL_MAX_CHARS)
  if (!plan) return t('ring.plan')
  return email ? t('ring.plan_acct', { plan, email }) : t('ring.plan_t', { plan })
}
