/** Waiting that has an end. */

export type Timer = ReturnType<typeof setTimeout>

export function sleep(ms: number): Promise<void> {
  return new Promise((wake) => setTimeout(wake, ms))
}

/** Looks again and again, at what tells nobody when it changes, but for no longer than `ms`. */
export async function waitWhile(holds: () => boolean, ms: number, stepMs = 50): Promise<void> {
  const until = Date.now() + ms
  while (holds() && Date.now() < until) await sleep(stepMs)
}

/** The outcome of `work`, or `fallback` when it takes longer than `ms`. */
export function within<Result, Fallback>(
  ms: number,
  work: Promise<Result>,
  fallback: Fallback,
): Promise<Result | Fallback> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => resolve(fallback), ms)
    void work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

/** Runs `step` later. Returns the operation that calls it off. */
export function after(ms: number, step: () => void): () => void {
  const timer = setTimeout(step, ms)
  return () => clearTimeout(timer)
}
