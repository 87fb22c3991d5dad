/** The time that a builder writes when its caller gave none. */

/** `at` when it is a real time in epoch milliseconds, else the builder's own clock. */
export function timeOrNow(at: unknown): number {
  return typeof at === 'number' && Number.isFinite(at) && at > 0 ? at : Date.now()
}
