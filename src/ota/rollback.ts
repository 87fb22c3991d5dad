/** In a browser, a release that does not start would be served from its cache for ever. This finds one that does. */

import { APPVER } from '@/app-version'
import { local, session } from '@/net/storage'
import { cacheOf, verNum, versionCaches } from '@/util/version-cache'
import { changeWorkers, lastStarted, noteStarted, serveFrom, serveNewest, wholeReleases } from './shelf'

const WAIT_MS = 15_000
const ATTEMPTS_MAX = 3
/** A release that was taken back gets another try after this long. */
const STALE_MS = 86_400_000
const IN_FLIGHT_MS = 5000

const OURS = cacheOf(APPVER)

/** `onStuck` follows when this page is dead and nothing stored could take its place. */
export function watchForRollback(reload: () => void, onStuck: () => void, attempt = 1): void {
  setTimeout(() => {
    if (window.ewAppVer) void Promise.allSettled([settleIn()])
    else if (!isStillLoading())
      void changeRelease(reload)
        .catch(() => false)
        .then((found) => found || onStuck())
    // A slow line is no broken release, and a rollback would not help it.
    else if (attempt < ATTEMPTS_MAX) watchForRollback(reload, onStuck, attempt + 1)
    else onStuck()
  }, WAIT_MS)
}

function isStillLoading(): boolean {
  const ends = performance.getEntriesByType('resource').map(({ startTime, duration }) => startTime + duration)
  return document.readyState !== 'complete' || ends.some((end) => performance.now() - end < IN_FLIGHT_MS)
}

async function changeRelease(reload: () => void): Promise<boolean> {
  if (!(await findAnother())) return false
  await changeWorkers()
  reload()
  return true
}

/** True when the next load leads to another release. */
async function findAnother(): Promise<boolean> {
  const from = local.get('ew_rollback_from') ?? ''
  const whole = await wholeReleases()
  // The mend has come in behind this page. Going back from that one would lead here again, and for good.
  const mend = whole.find((name) => verNum(name) > Math.max(verNum(OURS), verNum(from)))
  if (mend) {
    if (session.get('ew_rollback_skipped') === mend || !session.set('ew_rollback_skipped', mend)) return false
    await serveNewest()
    return true
  }

  const older = whole.filter((name) => verNum(name) < verNum(OURS))
  const started = await lastStarted()
  const to = older.find((name) => name === started) ?? older[0]
  if (!to || from === OURS) return false
  // This key is all that stands between one reload and an endless row of them.
  if (verNum(OURS) > verNum(from) && !local.set('ew_rollback_from', OURS)) return false
  await serveFrom(to)
  const at = Date.now()
  const prevApp = local.get('ew_ota_prev_app') ?? ''
  local.set('ew_rollback_at', String(at))
  local.setJson('ew_rollback_event', { from: OURS, to, prevApp, at, reason: 'health-no-boot-quiet' })
  return true
}

/** This release works. From here on the worker serves its own again, unless that is the one that is broken. */
async function settleIn(): Promise<void> {
  await noteStarted(OURS)
  // One that came while this page was starting.
  const hasChanged = await changeWorkers()
  const from = local.get('ew_rollback_from')
  const [newest = from] = versionCaches(await caches.keys())
  const at = Number.parseInt(local.get('ew_rollback_at') ?? '', 10) || 0
  if (from && newest === from && Date.now() - at <= STALE_MS) return
  if (!hasChanged) return
  await serveNewest()
  local.remove('ew_rollback_from')
  local.remove('ew_rollback_at')
}
