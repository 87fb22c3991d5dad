/** What the usage bar says of a quota record. "…" is on its way, "—" does not exist; neither is ever a 0. */

import { type MessageKey, t } from '@/i18n'
import { fmtDate } from '@/util/format'
import { asNumber, asText, recordsIn } from '@/util/read'
import { fmtCountdown } from '@/util/sheet-times'
import { table } from '@/util/table'
import type { EngineQuota } from '@/wire/types'
import { limitTone, planTitle, type Tone } from './usage-ring/words'

export interface BarView {
  /** "legacy": the two fixed windows; "uni": whichever the record lists; "bare": none. */
  form: 'legacy' | 'uni' | 'bare'
  kind: string
  windows: WindowView[]
}

export interface WindowView {
  label: string
  value: string
  tone?: Tone
  tail?: string
}

type Figure = Omit<WindowView, 'label'>
type Unified = NonNullable<EngineQuota['uni']>

/** From here on a cap only says that there is none. */
const NOT_A_REAL_CAP = 1_000_000
const NONE = '—'

const WIN_LABEL = table<MessageKey>({ '5h': 'quota.label.5h', '7d': 'quota.label.7d' })

export function quotaView(quota: EngineQuota): BarView {
  const { uni, fiveHour, sevenDay } = quota
  if (Array.isArray(uni?.windows)) {
    const plan = uni.scope === 'agent' ? planTitle(quota.plan) : ''
    return { form: 'uni', kind: plan || t('quota.sub'), windows: unifiedWindows(uni) }
  }
  const kind = asText(quota.kind) || 'sub'
  if (kind === 'api') return twoWindows(t('quota.api'), { value: NONE, tail: t('quota.no_sub') })
  if (kind === 'sub2') return twoWindows(t('quota.sub2'), { value: NONE, tail: t('quota.sub2_pool') })
  if (kind !== 'sub') return twoWindows(kind === 'codex' ? 'Codex' : kind)

  const weekEnds = fmtDate(timeOf(sevenDay?.resets))
  return twoWindows(
    asText(quota.plan) || t('quota.sub'),
    { ...meter(fiveHour?.util), tail: fmtCountdown(timeOf(fiveHour?.resets)) },
    { ...meter(sevenDay?.util), tail: weekEnds && weekEnds + t('quota.resets_suffix') },
  )
}

/** For an agent without a record. */
export function blankView(loading: boolean): BarView {
  return loading ? twoWindows(t('quota.loading'), { value: '…' }, { value: '…' }) : twoWindows(NONE)
}

export function bareView(kind = NONE): BarView {
  return { form: 'bare', kind, windows: [] }
}

function twoWindows(kind: string, short: Figure = { value: NONE }, long: Figure = { value: NONE }): BarView {
  const windows = [
    { label: t('quota.label.5h'), ...short },
    { label: t('quota.label.7d'), ...long },
  ]
  return { form: 'legacy', kind, windows }
}

function meter(util: unknown): Figure {
  const pct = asNumber(util)
  if (pct === undefined) return { value: NONE }
  const value = `${Math.round(pct)}%`
  const tone = limitTone(pct)
  return tone === 'ok' ? { value } : { value, tone }
}

function unifiedWindows({ unlimited, windows }: Unified): WindowView[] {
  if (unlimited === true && windows?.length === 0) return [{ label: '', value: t('quota.unlimited') }]
  return recordsIn(windows).flatMap((window) => {
    const key = asText(window.key)
    const capped = window.cap !== undefined && window.cap !== null
    const cap = Number(window.cap)
    if (!key || cap >= NOT_A_REAL_CAP || (capped && !window.unlimited && !(cap > 0))) return []
    const label = WIN_LABEL[key]
    const figure = window.unlimited ? { value: t('quota.unlimited') } : usedFigure(asNumber(window.used), capped)
    return { label: label ? t(label) : key, ...figure }
  })
}

function usedFigure(used: number | undefined, capped: boolean): Figure {
  if (used === undefined) return { value: t('read.unread') }
  if (!capped) return { value: String(used) }
  const pct = Math.round(used)
  const tone = limitTone(pct)
  return tone === 'hot' ? { value: `${pct}%`, tone } : { value: `${pct}%` }
}

/** 0 for what is no time, which is worded as nothing. */
function timeOf(iso: unknown): number {
  return Date.parse(asText(iso)) || 0
}
