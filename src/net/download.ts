/** Downloads that a dead line cannot hold up for good. */

import { after } from '@/util/wait'

interface Options {
  /** After so long without a single byte the line counts as dead. */
  stalledMs: number
  /** Calls the request off. */
  signal?: AbortSignal
  onProgress?: () => void
}

/** Rejects when the request fails, stalls or is called off. Only an answer that is `ok` has a body. */
export async function download(
  request: (signal: AbortSignal) => Promise<Response>,
  { stalledMs, signal, onProgress }: Options,
): Promise<{ ok: boolean; status: number; body: BlobPart[] }> {
  const over = new AbortController()
  const end = () => over.abort()
  if (signal?.aborted) end()
  signal?.addEventListener('abort', end)
  let stopWatching = after(stalledMs, end)
  try {
    const { ok, status, body } = await request(over.signal)
    const reader = ok ? body?.getReader() : undefined
    const chunks: BlobPart[] = []
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
      chunks.push(part.value)
      stopWatching()
      stopWatching = after(stalledMs, end)
      onProgress?.()
    }
    return { ok, status, body: chunks }
  } finally {
    stopWatching()
    signal?.removeEventListener('abort', end)
  }
}
