/** A slow machine shows what a fast one does, only later. So no verdict hangs on a pause: it waits for what it needs. */

import { sleep, within } from '@/util/wait'

/** Far longer than anything takes that is going to happen at all. */
export const PATIENCE_MS = 60_000
/** More than a step has that Playwright itself gives up on. */
const HANGING_MS = 10 * 60_000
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

/** Not all that a browser is asked ever answers. What hangs then says so, by name. */
export async function unlessItHangs<Result>(what: string, work: Promise<Result>): Promise<Result> {
  const outcome = await within(
    HANGING_MS,
    work.then((result) => ({ result })),
    undefined,
  )
  if (!outcome) throw new Error(`${what} does not come to an end.`)
  return outcome.result
}

export function isEmpty(list: unknown[]): boolean {
  return list.length === 0
}
