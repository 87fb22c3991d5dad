/** Other people's files: large, rarely changed, and so taken over from release to release while they are the same. */

import { asRecord } from '@/util/read'
import { versionCaches } from '@/util/version-cache'
import { CACHE, fromNotedRelease, RELEASE, store, stored, worker } from './release'

export function vendorAnswer(event: FetchEvent): Promise<Response> | undefined {
  const { request } = event
  if (!new URL(request.url).pathname.startsWith('/vendor/')) return undefined
  return fromNotedRelease(request.url).then(
    (earlier) => earlier ?? vendorFile(request, (work) => event.waitUntil(work)),
  )
}

export async function warmHeavyVendor(): Promise<void> {
  const { saveData } = asRecord(asRecord(navigator).connection)
  if (!saveData) await fetchVendorAhead(RELEASE.heavyVendor)
}

/** One that fails is left to its first use. */
export async function fetchVendorAhead(paths: string[]): Promise<void> {
  for (const path of paths) {
    let storing: Promise<unknown> | undefined
    await vendorFile(new Request(path, { cache: 'no-cache' }), (work) => {
      storing = work
    }).catch(() => {})
    await storing
  }
}

async function vendorFile(request: Request, inBackground: (work: Promise<unknown>) => void): Promise<Response> {
  const { url } = request
  const others = versionCaches(await caches.keys().catch(() => [])).filter((name) => name !== CACHE)
  const known = digestWanted(url) !== undefined
  for (const name of known ? [CACHE, ...others] : [CACHE]) {
    const hit = await stored(url, name)
    if (!hit || !(await isSameFile(url, hit.clone()))) continue
    if (name !== CACHE) inBackground(store(url, hit.clone()))
    return hit
  }
  const response = await fetch(request)
  inBackground(storeIfSame(url, response.clone()))
  return response
}

async function storeIfSame(url: string, response: Response): Promise<void> {
  if (await isSameFile(url, response.clone())) await store(url, response)
}

/** Of a file that the build did not ship nothing is known; it is trusted within one release. */
async function isSameFile(url: string, response: Response): Promise<boolean> {
  const wanted = digestWanted(url)
  if (!wanted) return true
  try {
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', await response.arrayBuffer()))
    return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0'))
      .join('')
      .startsWith(wanted)
  } catch {
    return false
  }
}

function digestWanted(url: string): string | undefined {
  const { origin, pathname } = new URL(url)
  return origin === worker.location.origin ? RELEASE.vendor[pathname] : undefined
}
