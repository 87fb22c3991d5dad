/** Somebody has just spoken: a reconnect of a few hundred milliseconds is worth waiting out. */

import { waitWhile } from './wait'

const OPEN = 1

export async function waitSocketOpen(getState: () => number, connect: () => unknown, ms = 3000, stepMs = 50) {
  if (getState() === OPEN) return true
  connect()
  await waitWhile(() => getState() !== OPEN, ms, stepMs)
  return getState() === OPEN
}
