/** The web road: in a browser, and in a shell that cannot switch bundles. */

import { local, session } from '@/net/storage'
import { cacheOf, verNum } from '@/util/version-cache'
import { readWebVersion } from './records'

/** Each version is offered once in a tab, so that a reload that brings back the old one does not nag. */
export async function findWebUpdate(): Promise<boolean> {
  const app = await readWebVersion()
  if (!isAhead(app) || wasRolledBack(app) || app === session.get('ew_ota_web_tried')) return false
  session.set('ew_ota_web_tried', app)
  return true
}

export function isAhead(version: string): boolean {
  return window.ewAppVer !== undefined && verNum(version) > verNum(window.ewAppVer)
}

/** Empties cache storage only: what waits to be sent lies elsewhere, and goes out from the new page. */
export async function applyWeb(): Promise<void> {
  // First the proof that there is something to reload into. Until then the caches are all the app there is.
  if (wasRolledBack(await readWebVersion())) throw new Error('This release did not start here')
  await Promise.allSettled([unregisterWorkers()])
  await Promise.allSettled([deleteCaches()])
  location.reload()
}

function wasRolledBack(version: string): boolean {
  return cacheOf(version) === local.get('ew_rollback_from')
}

async function unregisterWorkers(): Promise<void> {
  await Promise.allSettled((await navigator.serviceWorker.getRegistrations()).map((worker) => worker.unregister()))
}

async function deleteCaches(): Promise<void> {
  await Promise.allSettled((await caches.keys()).map((name) => caches.delete(name)))
}
