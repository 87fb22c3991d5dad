/** One queue per animation frame: every job reads the layout first, and only then do they all write. */

import { attempt } from '@/util/attempt'
import { after } from '@/util/wait'

/** Reads what it needs and returns the step that writes, if there is anything to write. */
export type FrameJob = () => (() => void) | undefined

/** How long a chore waits on a page that never rests, and in Safari, which cannot tell (WebKit bug 285049). */
const IDLE_WAIT_MS = 200

const queue = new Set<FrameJob>()

/** Runs `job` before the next paint; once, however often it is asked for. */
export function inNextFrame(job: FrameJob): void {
  if (queue.size === 0) requestAnimationFrame(runFrame)
  queue.add(job)
}

/** Runs a chore when it holds up no paint. Returns the operation that calls it off. */
export function whenIdle(chore: () => void): () => void {
  if (!('requestIdleCallback' in window)) return after(IDLE_WAIT_MS, chore)
  const request = requestIdleCallback(chore, { timeout: IDLE_WAIT_MS })
  return () => cancelIdleCallback(request)
}

function runFrame(): void {
  const jobs = [...queue]
  queue.clear()
  const writes = jobs.map((job) => attempt('frame', job))
  for (const write of writes) if (write) attempt('frame', write)
}
