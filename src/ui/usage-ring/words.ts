/** How usage is worded: token counts, percentages, plan names and reset times. */

import { t } from '@/i18n'
import { intlLocale } from '@/util/format'
import { asText } from '@/util/read'
import { table } from '@/util/table'
import { unitText } from '@/util/unit-text'

export type Tone = 'none' | 'ok' | 'warn' | 'hot'

/** A context window is there to be filled, a subscription's limit is not. */
const CONTEXT_TONES = { warnFrom: 75, hotFrom: 90 }
const LIMIT_TONES = { warnFrom: 60, hotFrom: 85 }
const MINUTE_MS = 60_000
const PLAN_NAMES = table({ max: 'Max', pro: 'Pro', team: 'Team', enterprise: 'Enterprise', free: 'Free' })
const MULTIPLIER = /(?:^|_)max_(\d{1,3}x)(?:_|$)/

/** Building a formatter is costly, and the ring is worked out with every dashboard. */
const clocks = table<Intl.DateTimeFormat>()

/** "950", "88.9k", "1M". */
export function fmtTok(tokens: number): string {
  const count = Math.max(Math.round(tokens) || 0, 0)
  if (count < 1000) return String(count)
  const hundreds = Math.round(count / 100)
  return hundreds < 10_000 ? `${hundreds / 10}k` : `${Math.round(count / 100_000) / 10}M`
}

export function pctText(pct: number): string {
  return pct > 0 && pct < 1 ? '<1%' : `${Math.round(pct)}%`
}

export function contextTone(pct: number): Tone {
  return toneOf(pct, CONTEXT_TONES)
}

/** The header's bar and the ring's sheet show the same limits. */
export function limitTone(pct: number): Tone {
  return toneOf(pct, LIMIT_TONES)
}

/** "Max (20x)"; "" for what is an identifier rather than a name. */
export function planTitle(plan: unknown, tier?: unknown): string {
  const word = asText(plan).trim()
  if (!/^[a-z]{2,16}$/i.test(word)) return ''
  const name = PLAN_NAMES[word.toLowerCase()] ?? word.charAt(0).toUpperCase() + word.slice(1)
  const times = MULTIPLIER.exec(asText(tier))?.[1]
  return times ? `${name} (${times})` : name
}

/** "Thu 9:00 AM"; "" for what is no time. */
export function whenText(ms: number): string {
  const date = new Date(ms)
  if (Number.isNaN(date.getTime())) return ''
  // A formatter keeps the time zone it was built in, and people travel.
  const key = `${intlLocale()}|${date.getTimezoneOffset()}`
  clocks[key] ??= new Intl.DateTimeFormat(intlLocale(), { weekday: 'short', hour: 'numeric', minute: '2-digit' })
  return clocks[key].format(date)
}

export function resetText(iso: unknown, now: number): string {
  const at = Date.parse(asText(iso))
  if (Number.isNaN(at)) return ''
  if (at <= now) return t('ring.reset.now')
  const left = (at - now) / MINUTE_MS
  if (Math.ceil(left) < 60) return t('ring.reset.min', amounts(Math.ceil(left)))
  const minutes = Math.max(Math.round(left), 60)
  if (minutes >= 24 * 60) return t('ring.reset.at', { when: whenText(at) })
  return t(minutes % 60 ? 'ring.reset.hm' : 'ring.reset.h', amounts(minutes))
}

/** As bare numbers, and with their unit only for a language that asks: one whose plurals a text cannot spell out. */
function amounts(minutes: number) {
  const [h, m] = [Math.floor(minutes / 60), minutes % 60]
  return {
    h,
    m,
    get hu() {
      return unitText(h, 'hour')
    },
    get mu() {
      return unitText(m, 'minute')
    },
  }
}

function toneOf(pct: number, { warnFrom, hotFrom }: typeof CONTEXT_TONES): Tone {
  if (pct >= hotFrom) return 'hot'
  return pct >= warnFrom ? 'warn' : 'ok'
}
