/**
 * Which lines waited for their turn when the work was stopped. Only the tab that sent a line is told, and no history
 * repeats it, so it is kept for all tabs. Loading this module reads the stored ids.
 */

import { local } from '@/net/storage'
import { asList, asText } from '@/util/read'
import { onWipe } from '@/util/wipe'

const STOPPED_LINES_KEY = 'ew_stopped_lines'
const KEPT_MAX = 200

let ids = stored()

export function wasLineStopped(cmid = ''): boolean {
  return ids.has(cmid)
}

/** True when that is news. */
export function noteLineStopped(cmid: string, stopped: boolean): boolean {
  if (!cmid || ids.has(cmid) === stopped) return false
  ids = stored()
  if (stopped) ids.add(cmid)
  else ids.delete(cmid)
  local.setJson(STOPPED_LINES_KEY, [...ids].slice(-KEPT_MAX))
  return true
}

export function onLineStoppedElsewhere(changed: () => void): void {
  addEventListener('storage', ({ key }) => {
    if (key !== STOPPED_LINES_KEY) return
    ids = stored()
    changed()
  })
}

function stored(): Set<string> {
  return new Set(asList(local.getJson(STOPPED_LINES_KEY)).map(asText))
}

onWipe('local history', () => ids.clear())
