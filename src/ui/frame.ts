/** One queue per animation frame: every job reads the layout first, and only then do they all write. */

import { attempt } from '@/util/attempt'

/** Reads what it needs and returns the step that writes, if there is anything to write. */
export type FrameJob = () => (() => void) | undefined

const queue = new Set<FrameJob>()

/** Runs `job` before the next paint; once, however often it is asked for. */
export function inNextFrame(job: FrameJob): void {
  if (queue.size === 0) requestAnimationFrame(runFrame)
  queue.add(job)
}

function runFrame(): void {
  const jobs = [...queue]
  queue.clear()
  const writes = jobs.map((job) => attempt('frame', job))
  for (const write of writes) if (write) attempt('frame', write)
}
