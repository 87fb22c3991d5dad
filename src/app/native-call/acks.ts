/** Tells the runtime how far the page has come, so that it can forget those frames. One number covers all below it. */

const BATCH_MS = 40
const RETRIES_MAX = 3

/** `send` tells whether the runtime heard it. */
export function createAcks(send: (sequence: number) => Promise<boolean>, onExhausted: () => void) {
  let waiting = 0
  let failures = 0
  /** A batch is gathering or on its way. */
  let busy = false
  let closed = false

  function queue(sequence: number): void {
    waiting = Math.max(waiting, sequence)
    if (busy || waiting === 0) return
    busy = true
    setTimeout(() => void flush(), BATCH_MS)
  }

  async function flush(): Promise<void> {
    const sequence = waiting
    waiting = 0
    const heard = !closed && (await send(sequence))
    if (closed) return
    failures = heard ? 0 : failures + 1
    if (failures > RETRIES_MAX) return onExhausted()
    busy = false
    queue(heard ? 0 : sequence)
  }

  return {
    queue,
    close(): void {
      closed = true
    },
  }
}
