/** One way of a slow line: everything goes in its order, and each thing only after its own time. */

import type { Clock } from '../clock'

export type Lane = ReturnType<typeof createLane>

export function createLane(clock: Clock) {
  const waiting: { ms: number; pass(): void }[] = []

  function carryFirst(): void {
    const [first] = waiting
    if (!first) return
    clock.after(first.ms, () => {
      waiting.shift()?.pass()
      carryFirst()
    })
  }

  return {
    push(ms: number, pass: () => void): void {
      if (waiting.push({ ms, pass }) === 1) carryFirst()
    },
    /** Lets all of it through at once. */
    empty(): void {
      for (const { pass } of waiting.splice(0)) pass()
    },
  }
}
