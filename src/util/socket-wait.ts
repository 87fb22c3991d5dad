/** Somebody has just spoken: a reconnect of a few hundred milliseconds is worth waiting out. */

import { sleep } from './wait'

const OPEN = 1

export async function waitSocketOpen(getState: () => number, connect: () => unknown, ms = 3000, stepMs = 50) {
  if (getState() === OPEN) return true
  connect()
  const deadline = Date.now() + ms
  while (getState() !== OPEN && Date.now() < deadline) await sleep(stepMs)
  return getState() === OPEN
}
