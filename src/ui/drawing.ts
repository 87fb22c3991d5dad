/** A few lines can draw so much that the app would stand still. So a foreign drawing is counted before it shows. */

import { within } from '@/util/wait'

/** One can also be written so that its count never ends. */
const COUNT_MAX_MS = 30_000

/** One at a time. */
let lastCount: Promise<unknown> = Promise.resolve()

/** Undefined when the worker did not come. */
export function isCheapToDraw(drawing: Blob): Promise<boolean | undefined> {
  const count = lastCount.then(() => askWorker(drawing))
  lastCount = count
  return count
}

function askWorker(drawing: Blob): Promise<boolean | undefined> {
  const worker = new Worker(new URL('./drawing-worker.ts', import.meta.url), { type: 'module' })
  const answer = new Promise<boolean | undefined>((resolve) => {
    worker.onmessage = ({ data }) => resolve(data)
    worker.onerror = () => resolve(undefined)
    worker.postMessage(drawing)
  })
  return within(COUNT_MAX_MS, answer, false).finally(() => worker.terminate())
}
