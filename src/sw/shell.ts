/** The app's own files: from the cache first, and never two releases in one cache. */

import { ROLLBACK_URL, STARTED_URL, versionCaches } from '@/util/version-cache'
import {
  CACHE,
  fromNotedRelease,
  isNotice,
  noted,
  ownPage,
  PAGE,
  RELEASE,
  releaseInForce,
  store,
  stored,
  worker,
} from './release'
import { fetchVendorAhead } from './vendor'

const OURS = new Set([...RELEASE.precache, ...RELEASE.onDemand])

/**
 * All or nothing. Where a name does not say what is in the file, the browser's copy is passed over: many hosts compare
 * date and size, in which two releases can be alike.
 */
export async function precache(): Promise<void> {
  const page = await ownPage(await fetch(PAGE, { cache: 'reload' }))
  if (!page) return
  const paths = RELEASE.precache.filter((path) => path !== PAGE)
  // The browser may have been told to keep a notice, too.
  const notices = await fetchAll(paths.filter(isHashed), 'default')
  const lasting = await fetchAll([...notices, ...paths.filter((path) => !isHashed(path))], 'reload')
  await (await caches.open(CACHE)).put(PAGE, page)
  if (lasting.length > 0 || (await releaseInForce()) === 'another') await caches.delete(CACHE)
  else await fetchVendorAhead(RELEASE.vendorPrecache)
}

/** Gives those for which a notice came. */
async function fetchAll(paths: string[], cache: RequestCache): Promise<string[]> {
  await (await caches.open(CACHE)).addAll(paths.map((path) => new Request(path, { cache })))
  const files = await Promise.all(paths.map((path) => stored(path, CACHE)))
  return paths.filter((_, at) => isNotice(files[at]))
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
  if (OURS.has(path)) event.waitUntil(store(path, response.clone()))
  return response
}

/** Every release has a file of this name. */
async function namedFile(event: FetchEvent, path: string): Promise<Response> {
  const [earlier, hit] = await Promise.all([fromNotedRelease(path), stored(path, CACHE)])
  if (earlier) return earlier

  const fetched = fetch(event.request)
  // A page that only looks whether there is another release has not started this one.
  const isKept = path !== PAGE || event.request.mode === 'navigate'
  const storing = fetched.then((response) => isKept && storeIfOurs(path, response.clone())).catch(() => false)
  // The installation met a host in the middle of a change.
  event.waitUntil(storing.then((done) => (done && path === PAGE && !hit ? precache() : undefined)).catch(() => {}))
  if (hit) return hit
  return fetched.catch(async () => (await stored(path)) ?? Response.error())
}

/** Else the new release would overwrite this one's cache, and a rollback would bring back what it flees from. */
async function storeIfOurs(path: string, response: Response): Promise<boolean> {
  return response.ok && (await releaseInForce()) === 'ours' && store(path, response)
}
