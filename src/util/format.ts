/** Clock times, dates and durations as the screens show them. */

import { getCurLang, t } from '@/i18n'
import { table } from './table'

const ENTITIES = table({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' })

/** Epoch milliseconds or an ISO date-time; empty values mean "none". */
export type Moment = number | string | null | undefined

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

/** "1:01", "1:00:00". */
export function fmtElapsed(ms: number): string {
  const seconds = ms > 0 ? Math.floor(ms / 1000) : 0
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor(seconds / 60) % 60
  const rest = twoDigits(seconds % 60)
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`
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
