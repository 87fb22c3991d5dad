/** Times that only sheets show: the hour in the language's own form, and what is left until a moment. */

import { t } from '@/i18n'
import { intlLocale, type Moment } from './format'

const MINUTE_MS = 60_000
const MEMO_MAX = 512

let clock: { locale: string; format: Intl.DateTimeFormat } | undefined
const clockMemo = new Map<string, string>()

/** The time left until `moment`, on the device's clock. */
export function fmtCountdown(moment: Moment): string {
  if (!moment) return ''
  const leftMs = new Date(moment).getTime() - Date.now()
  if (leftMs <= 0) return t('fmt.resets_soon')
  const minutes = Math.floor(leftMs / MINUTE_MS)
  const hours = Math.floor(minutes / 60)
  if (hours < 1) return t('fmt.in_min', { m: minutes })
  if (hours < 24) return t('fmt.in_hm', { h: hours, m: minutes % 60 })
  return t('fmt.in_days', { n: Math.floor(hours / 24) })
}

/** Hour and minute in the display language's own form. Building a formatter is costly, so results are kept. */
export function feedTime(ts: number): string {
  const date = new Date(ts)
  if (Number.isNaN(date.getTime())) return ''
  // A formatter keeps the time zone it was built in, and people travel.
  const locale = `${intlLocale()}|${date.getTimezoneOffset()}`
  const bucket = `${locale}|${Math.floor(ts / MINUTE_MS)}`
  const known = clockMemo.get(bucket)
  if (known) return known
  if (clock?.locale !== locale) {
    clock = { locale, format: new Intl.DateTimeFormat(intlLocale(), { hour: '2-digit', minute: '2-digit' }) }
  }
  if (clockMemo.size > MEMO_MAX) clockMemo.clear()
  const text = clock.format.format(date)
  clockMemo.set(bucket, text)
  return text
}
