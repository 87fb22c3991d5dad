/** The releases that the service worker has stored, and the notes by which the page tells it what to do with them. */

import { ROLLBACK_CACHE, ROLLBACK_URL, STARTED_URL, versionCaches } from '@/util/version-cache'
import { within } from '@/util/wait'

const HANDOVER_MS = 500
const HANDOVER_TRIES = 4

/** Newest first. One without its page cannot start, so it is none to go to. */
export async function wholeReleases(): Promise<string[]> {
  const names = versionCaches(await caches.keys())
  const pages = await Promise.all(names.map((cacheName) => caches.match('/', { cacheName })))
  return names.filter((_, at) => pages[at])
}

/** Has the worker look for a new release, and waits until it has stored it or given up. */
export async function fetchRelease(): Promise<void> {
  const registration = await navigator.serviceWorker?.getRegistration()
  await registration?.update()
  if (registration?.installing) await nextState(registration.installing)
}

/**
 * Lets a worker that is installed take over. The old one must have nothing to do for a moment; a request that wakes it
 * puts the change off for minutes, and a page load that falls into it can get lost between the two.
 */
export async function changeWorkers(): Promise<boolean> {
  const registration = await navigator.serviceWorker?.getRegistration()
  for (let tries = 0; registration?.waiting; tries++) {
    if (tries === HANDOVER_TRIES) return false
    const changed = nextState(registration.waiting)
    registration.waiting.postMessage('take over')
    await within(HANDOVER_MS, changed, undefined)
  }
  if (registration?.active?.state === 'activating') await nextState(registration.active)
  return true
}

/** From the next load on, the worker serves the app from this cache. */
export function serveFrom(cacheName: string): Promise<void> {
  return note(ROLLBACK_URL, cacheName)
}

/** The worker serves its own release again. */
export async function serveNewest(): Promise<void> {
  await (await caches.open(ROLLBACK_CACHE)).delete(ROLLBACK_URL)
}

/** The worker never throws away what last started. */
export function noteStarted(cacheName: string): Promise<void> {
  return note(STARTED_URL, cacheName)
}

export async function lastStarted(): Promise<string | undefined> {
  return (await caches.match(STARTED_URL, { cacheName: ROLLBACK_CACHE }))?.text()
}

function nextState(worker: ServiceWorker): Promise<unknown> {
  return new Promise((changed) => worker.addEventListener('statechange', changed, { once: true }))
}

async function note(url: string, cacheName: string): Promise<void> {
  await (await caches.open(ROLLBACK_CACHE)).put(url, new Response(cacheName))
}
