/** This worker's release and its cache. Nothing here rejects: a cache that cannot be used holds nothing. */

import { asRecord } from '@/util/read'
import type { Release } from '@/util/release'
import { cacheOf, isVersionCache, ROLLBACK_CACHE, ROLLBACK_URL } from '@/util/version-cache'

declare const self: ServiceWorkerGlobalScope
/** Written by the build. */
declare const __RELEASE__: Release

export const worker = self
export const RELEASE = __RELEASE__
export const CACHE = cacheOf(RELEASE.app)
export const PAGE = '/'

/** Without a name, from any cache. A script is asked for with other headers than it was stored under. */
export function stored(key: string, cacheName?: string): Promise<Response | undefined> {
  return caches.match(key, { cacheName, ignoreVary: true }).catch(() => undefined)
}

/** True when it is stored. */
export async function store(key: string, response: Response): Promise<boolean> {
  try {
    const lasting = key === PAGE ? await ownPage(response) : response
    if (!lasting?.ok || (key !== PAGE && isNotice(lasting))) return false
    await (await caches.open(CACHE)).put(key, lasting)
    return true
  } catch {
    // The disk is full; the file is fetched again when it is next needed.
    return false
  }
}

/** Some hosts answer with a page what they do not have, or cannot give just now. */
export function isNotice(file: Response | undefined): boolean {
  return file?.headers.get('Content-Type')?.includes('html') ?? false
}

/**
 * Nothing when it is a host's notice, or another release's page. A host may also put a session into the page that it
 * serves: kept here, that would be handed to whoever comes next.
 */
export async function ownPage(page: Response): Promise<Response | undefined> {
  const headers = new Headers(page.headers)
  // They speak of the bytes that travelled.
  headers.delete('Content-Encoding')
  headers.delete('Content-Length')
  const text = await page.text()
  if (!page.ok || !text.includes(RELEASE.build)) return undefined
  return new Response(text.replace(/(__WST=)(["'`]).*?\2/, '$1$2__WS_TOKEN__$2'), { headers })
}

/** What another release has under `key`, while the page's note says that the app is to be served from that one. */
export async function fromNotedRelease(key: string): Promise<Response | undefined> {
  const target = await noted(ROLLBACK_URL)
  return target ? stored(key, target) : undefined
}

/** The cache that the page's note names, or "". */
export async function noted(url: string): Promise<string> {
  const note = await stored(url, ROLLBACK_CACHE)
  const name = (await note?.text().catch(() => '')) ?? ''
  return isVersionCache(name) ? name : ''
}

/** Which release the host hands out just now. Ask after a file has come: a release may have gone out meanwhile. */
export async function releaseInForce(): Promise<'ours' | 'another' | 'unknown'> {
  try {
    const { app, build = RELEASE.build } = asRecord(await (await fetch('/version.json', { cache: 'no-store' })).json())
    if (typeof app !== 'string') return 'unknown'
    return app === RELEASE.app && build === RELEASE.build ? 'ours' : 'another'
  } catch {
    return 'unknown'
  }
}
