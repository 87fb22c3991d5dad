/** The detector's three files: fetched at the first call, kept for as long as the page lives. */

import { download } from '../download'
import { VAD_FILES } from './names'

export interface DetectorFiles {
  /** Addresses of the two scripts in memory, so that a call starts without asking the network. */
  worker: string
  worklet: string
  weights: Blob
}

/** A download that hangs for good must not stand in the way of the next call's. */
const STALLED_MS = 10_000

const watchers = new Set<() => void>()
let loading: Promise<DetectorFiles> | undefined

/** `onProgress` tells each time that bytes arrive. After a failure it tries anew. */
export async function loadDetector(onProgress = () => {}): Promise<DetectorFiles> {
  loading ??= fetchAll()
  watchers.add(onProgress)
  try {
    return await loading
  } catch (error) {
    forgetFiles()
    throw error
  } finally {
    watchers.delete(onProgress)
  }
}

/** For files that turned out to be something else, such as the page of a hotel's network. */
export function forgetFiles(): void {
  loading = undefined
}

async function fetchAll(): Promise<DetectorFiles> {
  const [worker, worklet, weights] = await Promise.all([
    fetchFile(VAD_FILES.worker, 'text/javascript'),
    fetchFile(VAD_FILES.worklet, 'text/javascript'),
    fetchFile(VAD_FILES.weights, ''),
  ])
  return { worker: URL.createObjectURL(worker), worklet: URL.createObjectURL(worklet), weights }
}

async function fetchFile(path: string, type: string): Promise<Blob> {
  const onProgress = () => {
    for (const tell of watchers) tell()
  }
  const { ok, status, body } = await download((signal) => fetch(path, { signal }), {
    stalledMs: STALLED_MS,
    onProgress,
  })
  if (!ok) throw new Error(`${path} answered ${status}`)
  return new Blob(body, { type })
}
