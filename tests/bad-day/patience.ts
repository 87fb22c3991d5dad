/** A slow machine shows what a fast one does, only later. So no verdict hangs on a pause: it waits for what it needs. */

import { sleep } from '@/util/wait'

/** Far longer than anything takes that is going to happen at all. */
export const PATIENCE_MS = 60_000
const LOOK_MS = 100

/** Looks until what it sees is right, or the time is up, and gives what it saw last. */
export async function patiently<Seen>(
  look: () => Seen | Promise<Seen>,
  isRight: (seen: Seen) => boolean,
  forMs = PATIENCE_MS,
): Promise<Seen> {
  const giveUpAt = performance.now() + forMs
  for (;;) {
    const isLast = performance.now() >= giveUpAt
    const seen = await look()
    if (isLast || isRight(seen)) return seen
    await sleep(LOOK_MS)
  }
}

export function isEmpty(list: unknown[]): boolean {
  return list.length === 0
}
