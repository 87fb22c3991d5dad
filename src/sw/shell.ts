/** The app's own files: from the cache first, and never two releases in one cache. */

import { ROLLBACK_URL, STARTED_URL, versionCaches } from '@/util/version-cache'
import { CACHE, fromNotedRelease, noted, PAGE, RELEASE, releaseInForce, store, stored, worker } from './release'
import { fetchVendorAhead } from './vendor'

const OURS = new Set([...RELEASE.precache, ...RELEASE.onDemand])

/** All or nothing. */
export async function precache(): Promise<void> {
  const requests = RELEASE.precache.map((path) => new Request(path, { cache: isHashed(path) ? 'default' : 'no-cache' }))
  await (await caches.open(CACHE)).addAll(requests)
  const page = await stored(PAGE, CACHE)
  if (page) await store(PAGE, page)
  if ((await releaseInForce()) === 'another') await caches.delete(CACHE)
  else await fetchVendorAhead(RELEASE.vendorPrecache)
}

/**
 * The release before this one stays, for the pages that still run it. One that never got as far as its page is of no use
 * to them. So does whatever the page has noted: should this release not start, the last that did is the way back.
 */
export async function dropOldCaches(): Promise<void> {
  const others = versionCaches(await caches.keys()).filter((name) => name !== CACHE)
  const pages = await Promise.all(others.map((name) => stored(PAGE, name)))
  const previous = others.find((_, at) => pages[at]) ?? others[0]
  const kept = [previous, await noted(STARTED_URL), await noted(ROLLBACK_URL)]
  await Promise.all(others.filter((name) => !kept.includes(name)).map((name) => caches.delete(name)))
}

export function shellAnswer(event: FetchEvent): Promise<Response> | undefined {
  const { origin, pathname } = new URL(event.request.url)
  if (origin !== worker.location.origin) return undefined
  const path = pathname === '/index.html' ? PAGE : pathname
  if (isHashed(path)) return hashedFile(event, path)
  return OURS.has(path) ? namedFile(event, path) : undefined
}

function isHashed(path: string): boolean {
  return path.startsWith('/assets/')
}

/** Its name says what is in it. So any cache will do, also for a page of the release before, and none goes stale. */
async function hashedFile(event: FetchEvent, path: string): Promise<Response> {
  const hit = await stored(path)
  if (hit) return hit
  const response = await fetch(event.request)
  // Some hosts answer what they do not have with the page.
  const isPage = response.headers.get('content-type')?.includes('html')
  if (OURS.has(path) && !isPage) event.waitUntil(store(path, response.clone()))
  return response
}

/** Every release has a file of this name. */
async function namedFile(event: FetchEvent, path: string): Promise<Response> {
  const [earlier, hit] = await Promise.all([fromNotedRelease(path), stored(path, CACHE)])
  if (earlier) return earlier

  const fetched = fetch(event.request)
  event.waitUntil(fetched.then((response) => storeIfOurs(path, response.clone())).catch(() => {}))
  if (hit) return hit
  return fetched.catch(async () => (await stored(path)) ?? Response.error())
}

/** Else the new release would overwrite this one's cache, and a rollback would bring back what it flees from. */
async function storeIfOurs(path: string, response: Response): Promise<void> {
  if (response.ok && (await releaseInForce()) === 'ours') await store(path, response)
}
