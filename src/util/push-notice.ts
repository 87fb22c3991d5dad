/** What a push shows, and where a tap on it may lead. */

import { asRecord, asText, parseJson } from './read'

/** A payload that is no JSON is the notification's text. Those without a tag replace each other. */
export function noticeOf(payload: string) {
  const parsed = parseJson(payload)
  const { title, body, tag, url } = asRecord(parsed === undefined ? { body: payload } : parsed)
  return {
    title: asText(title) || 'UVRA',
    body: asText(body),
    tag: asText(tag) || 'ew-task',
    data: asText(url) ? { url: asText(url) } : {},
  }
}

/** `url` when it is an address of `origin`, else the app's own page. */
export function ownAddress(url: unknown, origin: string): string {
  try {
    const address = asText(url) || '/'
    return new URL(address, origin).href.startsWith(`${origin}/`) ? address : '/'
  } catch {
    return '/'
  }
}
