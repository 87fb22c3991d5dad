import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { download } from './download'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** An answer whose line dies after three bytes, with a pause before each. */
async function dyingLine(signal: AbortSignal): Promise<Response> {
  const body = new ReadableStream({
    async start(line) {
      signal.addEventListener('abort', () => line.error(signal.reason))
      for (let byte = 1; byte <= 3; byte++) {
        await new Promise((wake) => setTimeout(wake, 900))
        line.enqueue(Uint8Array.of(byte))
      }
    },
  })
  return new Response(body)
}

test('a slow download goes on while bytes arrive, and one that stalls ends', async () => {
  const onProgress = vi.fn()
  const ended = vi.fn()
  download(dyingLine, { stalledMs: 1000, onProgress }).catch(ended)
  await vi.advanceTimersByTimeAsync(3699)
  expect([onProgress.mock.calls.length, ended.mock.calls.length]).toEqual([3, 0])
  await vi.advanceTimersByTimeAsync(1)
  expect(ended).toHaveBeenCalled()
})

test('a request that was called off before it began reaches nobody', async () => {
  const request = async (signal: AbortSignal) => {
    signal.throwIfAborted()
    return new Response('')
  }
  await expect(download(request, { stalledMs: 1000, signal: AbortSignal.abort() })).rejects.toThrow()
})
