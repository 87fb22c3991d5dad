/**
 * Brings freshly parsed JSON into the shape that its type promises, in place: a field or an item of the wrong type is
 * taken out, as if it had not been sent. What a shape does not name passes untouched.
 */

import { isRecord } from './read'
import { table } from './table'

/** Mends what it can inside `value`, and says whether the value itself may stay. */
export type Shape = (value: unknown) => boolean

/** The latest time that a date can hold. */
const NUMBER_MAX = 8.64e15

export const text: Shape = (value) => typeof value === 'string'

/** Also when written as digits. */
export const number: Shape = (value) =>
  typeof value === 'number' ? Math.abs(value) <= NUMBER_MAX : typeof value === 'string' && /^\d{1,15}$/.test(value)

export const id: Shape = (value) => typeof value === 'string' || typeof value === 'number'

export function listOf(item: Shape): Shape {
  return (list) => {
    if (!Array.isArray(list)) return false
    for (let at = list.length - 1; at >= 0; at--) if (!item(list[at])) list.splice(at, 1)
    return true
  }
}

/** A record goes as a whole when one of its `vital` fields is wrong. Null stays: it is how the other end says "none". */
export function recordOf(fields: Record<string, Shape>, vital: readonly string[] = []): Shape {
  const shapes = table(fields)
  return (record) => {
    if (!isRecord(record)) return false
    for (const name in record) {
      if (record[name] === null || shapes[name]?.(record[name]) !== false) continue
      if (vital.includes(name)) return false
      delete record[name]
    }
    return true
  }
}

/** The same shape for each of the blank-separated `names`. */
export function each(shape: Shape, names: string): Record<string, Shape> {
  return Object.fromEntries(names.split(' ').map((name) => [name, shape]))
}
