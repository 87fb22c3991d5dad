/** The service's time. Everything that waits does so here, so that a test can skip ahead instead of sleeping. */

import { setImmediate as nextTurnOfTheLoop } from 'node:timers/promises'
import type { Timer } from '@/util/wait'

export interface Clock {
  /** How far `now` runs ahead of the true time. Waits do not notice it. */
  offsetMs: number
  now(): number
  /** Runs `step` after `ms`, unless `signal` was aborted meanwhile. */
  after(ms: number, step: () => void, signal?: AbortSignal): void
  every(ms: number, step: () => void, signal: AbortSignal): void
  /** Never wakes once `signal` is aborted: whoever waits here simply does not go on. */
  pause(ms: number, signal: AbortSignal): Promise<void>
  /** Lets `ms` pass at once; what falls due on the way runs in its order. */
  skip(ms: number): Promise<void>
  /** From now on no wait ends by itself, only by `skip`. */
  freeze(): void
  stop(): void
}

interface Wait {
  dueAt: number
  step: () => void
  timer?: Timer
}

export function createClock(): Clock {
  const waits = new Set<Wait>()
  let skippedMs = 0
  let frozenAt: number | undefined
  let stopped = false

  const steady = () => (frozenAt ?? performance.now()) + skippedMs

  function arm(wait: Wait): void {
    clearTimeout(wait.timer)
    if (frozenAt === undefined) wait.timer = setTimeout(() => fire(wait), Math.max(0, wait.dueAt - steady()))
  }

  function fire(wait: Wait): void {
    clearTimeout(wait.timer)
    waits.delete(wait)
    wait.step()
  }

  function skipTo(time: number): void {
    skippedMs += Math.max(0, Math.round(time - steady()))
  }

  function firstDueBy(time: number): Wait | undefined {
    return [...waits].filter(({ dueAt }) => dueAt <= time).sort((a, b) => a.dueAt - b.dueAt)[0]
  }

  const clock: Clock = {
    offsetMs: 0,
    now: () => Date.now() + skippedMs + clock.offsetMs,
    after(ms, step, signal) {
      if (stopped) return
      const wait = { dueAt: steady() + ms, step: () => signal?.aborted || step() }
      waits.add(wait)
      arm(wait)
    },
    every(ms, step, signal) {
      const again = () => {
        clock.every(ms, step, signal)
        step()
      }
      clock.after(ms, again, signal)
    },
    pause: (ms, signal) => new Promise((wake) => clock.after(ms, wake, signal)),
    async skip(ms) {
      const end = steady() + ms
      for (let wait = firstDueBy(end); wait; wait = firstDueBy(end)) {
        skipTo(wait.dueAt)
        fire(wait)
        await nextTurnOfTheLoop()
      }
      skipTo(end)
      waits.forEach(arm)
    },
    freeze() {
      frozenAt ??= Math.ceil(performance.now())
      waits.forEach(arm)
    },
    stop() {
      stopped = true
      for (const { timer } of waits) clearTimeout(timer)
      waits.clear()
    },
  }
  return clock
}
