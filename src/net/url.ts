/** The address rules: where the service is, seen from this page, and how a socket address is written. */

import { shellPlatform } from '@/util/native-shell'
import { serviceOrigin } from './service-origin'

const SCHEME = /^(?:ws|http)(s?):\/\//i

/** The service's host, for pages that the service did not deliver itself: the shells, and a file. */
export const DEFAULT_CLOUD = /* @__PURE__ */ serviceOrigin().replace(SCHEME, '')

export function androidShell(): boolean {
  return shellPlatform() === 'android'
}

/** A server delivered this page. The Android shell's pages only look so: they come from a local https origin. */
export function httpWebPage(): boolean {
  return location.protocol.startsWith('http') && !androidShell()
}

export function cloudHost(): string {
  return (httpWebPage() && location.host) || DEFAULT_CLOUD
}

export function cloudScheme(): string {
  return httpWebPage() ? location.protocol : 'https:'
}

/** The socket address of `endpoint`, or "" when it names no host. */
export function buildWs(endpoint: string, token = '', pageProtocol = location.protocol): string {
  const { secure = pageProtocol !== 'http:', host } = readEndpoint(endpoint)
  if (!host) return ''
  const blocked = !secure && pageProtocol === 'https:'
  if (blocked) console.warn('[backend]', 'a secure page cannot open a plain socket; using wss')
  return `${secure || blocked ? 'wss' : 'ws'}://${host}/ws?t=${encodeURIComponent(token)}`
}

/** The address of our own service's socket. `work`: we can draw entries that hold only an agent's steps. */
export function cloudWs(token: string): string {
  const address = buildWs(cloudHost(), token)
  return address && `${address}&work=1`
}

/** The base of the HTTP requests to `endpoint`. */
export function buildHttp(endpoint: string): string {
  const { secure = cloudScheme() === 'https:', host } = readEndpoint(endpoint)
  return `${secure ? 'https' : 'http'}://${host}`
}

/** People write an endpoint in every way: with any of the four schemes or none, with or without "/ws". */
function readEndpoint(endpoint: string): { secure?: boolean; host: string } {
  const scheme = SCHEME.exec(endpoint)
  const host = endpoint.replace(SCHEME, '').replace(/\/*(?:\/ws)?\/*$/i, '')
  return scheme ? { secure: scheme[1] !== '', host } : { host }
}
