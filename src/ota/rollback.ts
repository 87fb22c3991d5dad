/** In a browser, a release that does not start would be served from its cache for ever. This takes it back, once. */

import { APPVER } from '@/app-version'
import { local, session } from '@/net/storage'
import { ROLLBACK_CACHE, ROLLBACK_URL, verNum, versionCaches } from '@/util/version-cache'

const WAIT_MS = 15_000
const ATTEMPTS_MAX = 3
/** A release that was taken back gets another try after this long. */
const STALE_MS = 86_400_000
const IN_FLIGHT_MS = 5000

export function watchForRollback(reload: () => void, attempt = 1): void {
  setTimeout(() => {
    if (window.ewAppVer) void Promise.allSettled([clearOldMark()])
    else if (!isStillLoading()) void Promise.allSettled([rollBack(reload)])
    // A slow line is no broken release, and a rollback would not help it.
    else if (attempt < ATTEMPTS_MAX) watchForRollback(reload, attempt + 1)
  }, WAIT_MS)
}

function isStillLoading(): boolean {
  const ends = performance.getEntriesByType('resource').map(({ startTime, duration }) => startTime + duration)
  return document.readyState !== 'complete' || ends.some((end) => performance.now() - end < IN_FLIGHT_MS)
}

async function rollBack(reload: () => void): Promise<void> {
  const [from, to] = versionCaches(await caches.keys())
  if (!from || !to || from === local.get('ew_rollback_from')) return
  if (verNum(from) > verNum(APPVER)) {
    // The mend has come in behind this page. Going back from that one would lead here again, and for good.
    if (session.get('ew_rollback_skipped') !== from && session.set('ew_rollback_skipped', from)) reload()
    return
  }
  await Promise.allSettled([caches.open(ROLLBACK_CACHE).then((cache) => cache.put(ROLLBACK_URL, new Response(to)))])

  // This key is all that stands between one reload and an endless row of them.
  if (!local.set('ew_rollback_from', from)) return
  const at = Date.now()
  const prevApp = local.get('ew_ota_prev_app') ?? ''
  local.set('ew_rollback_at', String(at))
  local.setJson('ew_rollback_event', { from, to, prevApp, at, reason: 'health-no-boot-quiet' })
  reload()
}

async function clearOldMark(): Promise<void> {
  const from = local.get('ew_rollback_from')
  if (!from) return
  const [newest = from] = versionCaches(await caches.keys())
  const at = Number.parseInt(local.get('ew_rollback_at') ?? '', 10) || 0
  if (newest === from && Date.now() - at <= STALE_MS) return
  local.remove('ew_rollback_from')
  local.remove('ew_rollback_at')
  await (await caches.open(ROLLBACK_CACHE)).delete(ROLLBACK_URL)
}
