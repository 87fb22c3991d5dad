/** The native road: what the bundle controller needs of the page and the shell. */

import { deviceUuid } from '@/net/device-uuid'
import { hasShellPlugin, shellPlugin } from '@/util/native-shell'
import type { Bundles } from './bundles'
import { readManifest, readWebVersion } from './records'
import { isAhead } from './web'

const PLUGIN = 'LiveUpdate'
const BEHIND_READ_MS = 4000

/** Nothing where updates take the web road. */
export function openNativeRoad(): Bundles | undefined {
  const liveUpdate = hasShellPlugin(PLUGIN) ? shellPlugin(PLUGIN) : undefined
  if (!liveUpdate) return undefined
  markHealthy()
  return window.createMobileOta?.({
    liveUpdate,
    appVersion: () => window.ewAppVer ?? '',
    withinRollout: (percentage) => window.StagedRollout?.isWithinRollout(percentage, deviceUuid()) ?? true,
    readManifest,
  })
}

/** The shell goes back to the bundle before unless it hears this in time. */
export function markHealthy(): void {
  const mark = async () => shellPlugin(PLUGIN)?.ready?.()
  mark().catch(() => {})
}

/** The web has a release for which there is no bundle yet. */
export function nativeBehindWeb(): Promise<boolean> {
  return readWebVersion(BEHIND_READ_MS).then(isAhead, () => false)
}
