/** Clock times, dates, countdowns and durations as the screens show them. */

import { getCurLang, t } from '@/i18n'
import { table } from './table'

const MINUTE_MS = 60_000
const MEMO_MAX = 512
const ENTITIES = table({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' })

/** Epoch milliseconds or an ISO date-time; empty values mean "none". */
type Moment = number | string | null | undefined

let clock: { locale: string; format: Intl.DateTimeFormat } | undefined
const clockMemo = new Map<string, string>()

/** "09:05" today, "Yesterday 09:05", else with month and day. */
export function fmtTime(ts: number): string {
  const then = new Date(ts)
  const time = `${twoDigits(then.getHours())}:${twoDigits(then.getMinutes())}`
  const day = new Date()
  if (sameDay(then, day)) return time
  day.setDate(day.getDate() - 1)
  if (sameDay(then, day)) return t('fmt.yesterday_at', { t: time })
  return dateAt(then, time)
}

/** The fourth of July: "7/4", or "4/7" where the day comes first. */
export function fmtDate(moment: Moment): string {
  return moment ? dateAt(new Date(moment), '').trim() : ''
}

/** For the engine's own formatters: the language on screen, with the digits that all our texts use. */
export function intlLocale(): string {
  return `${getCurLang()}-u-nu-latn`
}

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

/** "1:01", "1:00:00". */
export function fmtElapsed(ms: number): string {
  const seconds = ms > 0 ? Math.floor(ms / 1000) : 0
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor(seconds / 60) % 60
  const rest = twoDigits(seconds % 60)
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`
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

/** Makes any value safe inside markup, as content or in an attribute. */
export function escFeed(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (sign) => ENTITIES[sign] ?? sign)
}

function dateAt(date: Date, time: string): string {
  return t('fmt.date_at', { m: date.getMonth() + 1, d: date.getDate(), t: time })
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0')
}

function sameDay(a: Date, b: Date): boolean {
  return a.getDate() === b.getDate() && a.getMonth() === b.getMonth() && a.getFullYear() === b.getFullYear()
}
