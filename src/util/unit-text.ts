/** An amount with its unit in full words, which only the language knows how to count: "1 hour", "5 часов". */

import { intlLocale } from './format'
import { table } from './table'

/** Building a formatter is costly. */
const units = table<Intl.NumberFormat>()

export function unitText(amount: number, unit: 'hour' | 'minute' | 'second'): string {
  const key = `${intlLocale()}|${unit}`
  units[key] ??= new Intl.NumberFormat(intlLocale(), { style: 'unit', unit, unitDisplay: 'long' })
  return units[key].format(amount)
}
