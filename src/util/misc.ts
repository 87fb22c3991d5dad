/** Small decisions that several blocks share. */

import { asList, asRecord, asText } from './read'

/** Drops the oldest members until `max` are left. */
export function trimSet(set: Set<unknown> | Map<unknown, unknown>, max: number): void {
  for (const oldest of set.keys()) {
    if (set.size <= max) return
    set.delete(oldest)
  }
}

/** A drawing may have no size of its own, and needs one from the style sheet. */
export function isSvgSrc(url = '', mime = ''): boolean {
  return /svg/i.test(mime) || /\.svg(?:$|[?#])/i.test(url)
}

/** The id of the first provider of the dashboard's list whose prefix begins `key`, else "". */
export function detectProvFromKey(key: string, providers: unknown): string {
  for (const provider of asList(providers).map(asRecord)) {
    const prefix = asText(provider.keyPrefix)
    if (prefix && key.startsWith(prefix)) return String(provider.id)
  }
  return ''
}

/** Random digits and lower-case letters; good for telling things apart, not for secrets. */
export function randomChars(length: number): string {
  return Array.from({ length }, () => Math.floor(Math.random() * 36).toString(36)).join('')
}

/** Pairs a request with its answer. */
export function newReqId(): string {
  return `r${Date.now().toString(36)}${randomChars(6)}`
}

/** Content for an AI provider needs consent, whatever the backend mode. */
export function shouldShowConsent(person?: { consented?: boolean }): boolean {
  return !person?.consented
}
