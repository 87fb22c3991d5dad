/** A number that was not read is never shown as 0, and a sum needs both of its sides. */

import { asNumber } from './read'

export const K_LOADING = 'read.loading'
export const K_UNREAD = 'read.unread'
export const K_UNREAD_HINT = 'read.unread_hint'

type Translate = (key: typeof K_LOADING | typeof K_UNREAD | typeof K_UNREAD_HINT) => string

/** A finite number, else null for "not read". */
export function readNum(value: unknown): number | null {
  return asNumber(value) ?? null
}

export function readPair(a: unknown, b: unknown): [number, number] | null {
  const [first, second] = [readNum(a), readNum(b)]
  return first === null || second === null ? null : [first, second]
}

export function readSum(a: unknown, b: unknown): number | null {
  const pair = readPair(a, b)
  return pair && pair[0] + pair[1]
}

/** Which side of a sum was not read. */
export function missingSide(a: unknown, b: unknown): 'both' | 'a' | 'b' | '' {
  if (readNum(a) === null) return readNum(b) === null ? 'both' : 'a'
  return readNum(b) === null ? 'b' : ''
}

export const loadingText = (translate: Translate = String) => translate(K_LOADING)
export const unreadText = (translate: Translate = String) => translate(K_UNREAD)
export const unreadHint = (translate: Translate = String) => translate(K_UNREAD_HINT)

export function numText(value: unknown, translate?: Translate): string {
  return String(readNum(value) ?? unreadText(translate))
}
