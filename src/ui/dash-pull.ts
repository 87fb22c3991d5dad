/** Asks for a fresh dashboard when the settings show, and never stacks a second question on an unanswered one. */

import { FRAME } from '@/wire/frames'

/** Needs no time-out: any dashboard ends it, and one comes with every connection and every few seconds. */
let inFlight = false

/** False when nothing was sent. */
export function pullDashOnShow(send: (frame: { type: typeof FRAME.DASH_PULL }) => boolean): boolean {
  if (inFlight) return false
  inFlight = send({ type: FRAME.DASH_PULL })
  return inFlight
}

export function noteDashFrame(): void {
  inFlight = false
}
