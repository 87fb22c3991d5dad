/**
 * Brings freshly parsed JSON into the shape that its type promises, in place: a field or an item of the wrong type is
 * taken out, as if it had not been sent. What a shape does not name passes untouched; no type knows of it.
 *
 *     const PAGE: Shape<{ title?: string; lines: number[] }> = { title: text, lines: [number] }
 */

import { uKey } from './brain-id'
import { isRecord } from './read'

/** The value as it may be used, or nothing. A record goes as a whole when a `vital` field of it is wrong. */
export type Reader<Value> = ((value: unknown) => Value | undefined) & { vital?: true }

/** A reader; for a list, its item's shape in brackets; for a record, a shape for every field, or it does not compile. */
export type Shape<Value> = Reader<Loose<Value>> | Parts<NonNullable<Value>>

export type Fields<Whole> = { [Name in keyof Whole]-?: Shape<Whole[Name]> }

type Parts<Value> = [Value] extends [readonly (infer Item)[]]
  ? readonly [Shape<Item>]
  : [Value] extends [object]
    ? Fields<Value>
    : never

/** A newer sender may know more words of an enumeration than we do, and yes is written as true or as 1. */
type Loose<Value> = Value extends string ? string : Value extends boolean | 1 ? boolean | number : Value

/** The latest time that a date can hold. */
const NUMBER_MAX = 8.64e15

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined)

/** Also when written as digits. */
export const number: Reader<number> = (value) => {
  if (typeof value === 'string') return /^\d{1,15}$/.test(value) ? Number(value) : undefined
  return typeof value === 'number' && Math.abs(value) <= NUMBER_MAX ? value : undefined
}

export const flag: Reader<boolean | number> = (value) => (typeof value === 'boolean' ? value : number(value))

/** Also when written as a number. */
export const id: Reader<string> = (value) => (typeof value === 'number' ? String(value) : text(value))

export const textOrNumber: Reader<string | number> = (value) => (typeof value === 'number' ? value : text(value))

/** With the cloud assistant's aliases folded. Without its thread a record would land in the wrong conversation. */
export const thread = vital<string>((value) => text(value) && uKey(text(value)))

export const agent = vital<string>((value) => id(value))

export const anything: Reader<unknown> = (value) => value

export const opaque: Reader<Record<string, unknown>> = (value) => (isRecord(value) ? value : undefined)

/** For a field in which the other end can say "none". Anywhere else null counts as not sent. */
export function orNull<Value>(shape: Shape<Value>): Reader<Value | null> {
  return (value) => (value ? read(shape, value) : null)
}

/** A table whose keys come from the other end. Whole or not at all: a missing key would mean something. */
export function tableOf<Value>(item: Reader<Value>, key = (name: string) => name): Reader<Record<string, Value>> {
  return (value) => {
    if (!isRecord(value)) return undefined
    const pairs = Object.entries(value).map(([name, raw]) => [key(name), item(raw)] as const)
    const whole = (pair: (typeof pairs)[number]): pair is readonly [string, Value] => pair[1] !== undefined
    return pairs.every(whole) ? Object.fromEntries(pairs) : undefined
  }
}

/** What `value` holds of the shape's type; nothing when it is something else altogether. */
export function read<Value>(shape: Shape<Value>, value: unknown): Value | undefined
export function read(shape: unknown, value: unknown): unknown {
  return readAs(shape, value)
}

function readAs(shape: unknown, value: unknown): unknown {
  if (typeof shape === 'function') return shape(value)
  if (Array.isArray(shape)) return Array.isArray(value) ? readItems(shape[0], value) : undefined
  return isRecord(shape) && isRecord(value) ? readFields(shape, value) : undefined
}

function readItems(shape: unknown, list: unknown[]): unknown[] {
  let kept = 0
  for (const item of list) {
    const value = readAs(shape, item)
    if (value !== undefined) list[kept++] = value
  }
  if (kept < list.length) list.length = kept
  return list
}

function readFields(shapes: Record<string, unknown>, record: Record<string, unknown>): unknown {
  for (const name in record) {
    if (!Object.hasOwn(shapes, name)) continue
    const shape = shapes[name]
    const sent = record[name]
    const value = readAs(shape, sent)
    if (value === sent) continue
    if (value !== undefined) record[name] = value
    else if (sent !== null && typeof shape === 'function' && 'vital' in shape) return undefined
    else delete record[name]
  }
  return record
}

function vital<Value>(reader: Reader<Value>): Reader<Value> {
  return Object.assign(reader, { vital: true as const })
}
