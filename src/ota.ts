/**
 * The update checker and the rollback watchdog. A classic script that starts itself and needs nothing of the app,
 * for it matters most when the app does not start. It knows the app by `ewAppVer`, `ewBusy` and `ewMayReload` alone.
 */

import { createChecker } from './ota/checker'
import { markHealthy, nativeBehindWeb, openNativeRoad } from './ota/native'
import { watchForRollback } from './ota/rollback'
import { watchWorkers } from './ota/shelf'
import { applyWeb, findWebUpdate, isOnItsWay, takeNewer } from './ota/web'
import { inNativeShell } from './util/native-shell'

/** By then the app has usually booted. */
const SECOND_CHECK_MS = 3000
const CHECK_EVERY_MS = 90_000

const checker = createChecker({
  bundles: openNativeRoad(),
  markHealthy,
  nativeBehindWeb,
  findWebUpdate,
  isOnItsWay,
  applyWeb,
})
const look = () => void checker.check(false)
window.otaCheck = checker.check

for (const type of ['pointerdown', 'touchstart', 'keydown', 'input']) {
  addEventListener(type, checker.noteTouch, { capture: true, passive: true, once: true })
}
// The build raises this for a room that did not come. After two releases no cache has it any more.
addEventListener('vite:preloadError', () => void checker.offerNow())
document.addEventListener('visibilitychange', () => document.hidden || look())

// A first key that waits already goes first.
setTimeout(look)
setTimeout(look, SECOND_CHECK_MS)
setInterval(look, CHECK_EVERY_MS)

// Inside a shell the live-update plugin takes a bad bundle back.
if (!inNativeShell()) {
  watchForRollback(() => location.reload(), waitForMend)
  watchWorkers().catch(() => {})
}

/** The page is dead, so only a newer release can help. */
function waitForMend(): void {
  const lookForMend = () => void takeNewer().catch(() => {})
  lookForMend()
  setInterval(lookForMend, CHECK_EVERY_MS)
}
