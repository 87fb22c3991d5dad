/** The releases that the service worker has stored, and the notes by which the page tells it what to do with them. */

import { ROLLBACK_CACHE, ROLLBACK_URL, STARTED_URL, versionCaches } from '@/util/version-cache'
import { within } from '@/util/wait'

/** What a start needs under a name that is the same in every release. */
const NAMED_FILES = ['/sw.js', '/', '/ota.js']
const HANDOVER_MS = 500
const HANDOVER_TRIES = 4

let change: Promise<boolean> | undefined

/** Newest first. One without its page cannot start, so it is none to go to. */
export async function wholeReleases(): Promise<string[]> {
  const names = versionCaches(await caches.keys())
  const pages = await Promise.all(names.map((cacheName) => caches.match('/', { cacheName })))
  return names.filter((_, at) => pages[at])
}

/**
 * Has the worker look for a new release, and waits until it has stored it or given up. Browsers ask the host whether
 * their copies still hold, and many hosts then compare date and size, in which two releases can be alike.
 */
export async function fetchRelease(): Promise<void> {
  await Promise.all(NAMED_FILES.map((path) => fetch(path, { cache: 'reload' }).then((file) => file.text())))
  const registration = await navigator.serviceWorker?.getRegistration()
  await registration?.update()
  if (registration?.installing) await nextState(registration.installing)
}

/**
 * Waits until a worker that is installed has taken over. A request that falls into the change wakes the old one, and
 * Chromium then puts the change off until the next page load, which gets lost in it, or its scripts do. So that load is
 * one that nobody needs.
 */
export function changeWorkers(): Promise<boolean> {
  change ??= finishChange().finally(() => {
    change = undefined
  })
  return change
}

async function finishChange(): Promise<boolean> {
  const registration = await navigator.serviceWorker?.getRegistration()
  for (let tries = 0; registration?.waiting; tries++) {
    if (tries === HANDOVER_TRIES) return false
    const changed = nextState(registration.waiting)
    const frame = tries > 0 ? loadSomething() : undefined
    await within(HANDOVER_MS, changed, undefined)
    frame?.remove()
  }
  if (registration?.active?.state === 'activating') await nextState(registration.active)
  return true
}

/** Also for a release that the browser finds by itself: whoever reloads then must not meet the change either. */
export async function watchWorkers(): Promise<void> {
  const registration = await navigator.serviceWorker?.ready
  registration?.addEventListener('updatefound', async () => {
    if (registration.installing) await nextState(registration.installing)
    await changeWorkers().catch(() => false)
  })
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

function loadSomething(): HTMLElement {
  const frame = Object.assign(document.createElement('iframe'), { hidden: true, src: '/version.json' })
  return document.documentElement.appendChild(frame)
}

function nextState(worker: ServiceWorker): Promise<unknown> {
  return new Promise((changed) => worker.addEventListener('statechange', changed, { once: true }))
}

async function note(url: string, cacheName: string): Promise<void> {
  await (await caches.open(ROLLBACK_CACHE)).put(url, new Response(cacheName))
}
