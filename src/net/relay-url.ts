/** The address of a received file, put onto our own service. The host that a frame names is never used. */

import { apiBase } from './backend'

const MADE_HERE = /^(?:data|blob):/i
const WEB_ORIGIN = /^https?:\/\/[^/]*/i
const ANY_SCHEME = /^[a-z][a-z\d+.-]*:/i
const MEDIA_PATH = /^\/(?:relay-files|uploads|voice)\//

/** "" for everything but a file in one of the media folders. */
export function safeRelayUrl(received: unknown): string {
  const url = typeof received === 'string' ? received.trim() : ''
  if (MADE_HERE.test(url)) return url
  if (ANY_SCHEME.test(url) && !WEB_ORIGIN.test(url)) return ''

  const path = url.replace(WEB_ORIGIN, '').replace(/^\/?/, '/')
  const folder = MEDIA_PATH.exec(path)?.[0]
  if (!folder || path.includes('..')) return ''
  const base = apiBase()
  return liesIn(base + folder, base + path) ? base + path : ''
}

/** Asks the browser, which reads more as "one level up" than two dots: "%2e%2e", or dots with a tab between them. */
function liesIn(folder: string, url: string): boolean {
  try {
    return new URL(url).href.startsWith(new URL(folder).href)
  } catch {
    return false
  }
}
