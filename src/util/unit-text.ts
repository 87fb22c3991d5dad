/** An amount with its unit in full words, which only the language knows how to count: "1 hour", "5 часов". */

import { getCurLang } from '@/i18n'
import { table } from './table'

/** Building a formatter is costly. */
const units = table<Intl.NumberFormat>()

export function unitText(amount: number, unit: 'hour' | 'minute' | 'second'): string {
  const key = `${getCurLang()}|${unit}`
  units[key] ??= new Intl.NumberFormat(`${getCurLang()}-u-nu-latn`, { style: 'unit', unit, unitDisplay: 'long' })
  return units[key].format(amount)
}
