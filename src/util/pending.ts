/** Keyed watchdogs for actions that the cloud confirms later: the answer cancels them, silence sets them off. */

import { attempt } from './attempt'
import type { Timer } from './wait'
import { onWipe } from './wipe'

const timers = new Map<string, Timer>()

/** Arming a key again restarts its wait. */
export function armPending(key: string, ms: number, onTimeout: () => void): void {
  clearPending(key)
  const timer = setTimeout(() => {
    timers.delete(key)
    attempt('pending', onTimeout)
  }, ms)
  timers.set(key, timer)
}

export function clearPending(key: string): void {
  clearTimeout(timers.get(key))
  timers.delete(key)
}

/** No watchdog of one person may go off for the next. */
export function clearAllPending(): void {
  for (const key of timers.keys()) clearPending(key)
}
onWipe('watchdogs and notices', clearAllPending)
