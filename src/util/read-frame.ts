/**
 * The one reader of what comes down the line. Behind it every field has the type that `wire/types` gives it, or is
 * absent, and the cloud assistant's thread has one name.
 */

import type { Delivery, DownFrame } from '@/wire/types'
import { isRecord, parseJson } from './read'
import { FRAME_SHAPES } from './read-frame/shapes'
import { type Fields, flag, number, read } from './shape'
import { table } from './table'

const SHAPES = table<object>(FRAME_SHAPES)

const DELIVERY: Fields<Delivery> = {
  rs: number,
  replay: flag,
  quiet: flag,
  nativePlayback: flag,
  _nativeGeneration: number,
  _nativeSeq: number,
}

/** Null for what is no frame, or does not say whom it is for. */
export function readFrame(data: unknown): DownFrame | null {
  const parsed = typeof data === 'string' ? parseJson(data) : null
  return isFrame(parsed) ? parsed : null
}

function isFrame(value: unknown): value is DownFrame {
  if (!isRecord(value) || typeof value.type !== 'string') return false
  read<Delivery>(DELIVERY, value)
  return read<object>(SHAPES[value.type] ?? {}, value) !== undefined
}
