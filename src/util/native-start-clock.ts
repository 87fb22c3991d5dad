/** Waits for a shell that may never answer. Each ends in a record, never in a failure; a late answer is ignored. */

import { after } from './wait'

export type Settled<Value = unknown> = { ok: true; value: Value } | { ok: false; error?: unknown; timeout?: true }

const START_ARMED_MS = 18_000
const START_CEILING_MS = 120_000

export function settleWithin<Value>(work: Promise<Value>, ms: number): Promise<Settled<Value>> {
  return createStartClock(ms).wait(work)
}

/**
 * The wait for a call's start. It is generous while the user may be reading the system's question about the
 * microphone; the call's first state shows that this is over, and `arm`s the short limit.
 */
export function createStartClock(ceilingMs = START_CEILING_MS) {
  let armed = false
  let limit: ((ms: number) => void) | undefined

  function wait<Value>(work: Promise<Value>): Promise<Settled<Value>> {
    return new Promise((resolve) => {
      let stopTimer = () => {}
      const settle = (result: Settled<Value>) => {
        stopTimer()
        limit = undefined
        resolve(result)
      }
      limit = (ms) => {
        stopTimer()
        stopTimer = after(ms, () => settle({ ok: false, timeout: true }))
      }
      limit(armed ? START_ARMED_MS : ceilingMs)
      work.then(
        (value) => settle({ ok: true, value }),
        (error) => settle({ ok: false, error }),
      )
    })
  }

  function arm(): void {
    if (!armed) limit?.(START_ARMED_MS)
    armed = true
  }

  return { wait, arm }
}
