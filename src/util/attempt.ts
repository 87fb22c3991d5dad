/** Guarded steps: a failure is named to the developer and goes no further. */

let report: ((tag: string, error: unknown) => void) | undefined

/** Where the failures of `attempt` go, beside the console. */
export function onGuardedFailure(listener: (tag: string, error: unknown) => void): void {
  report = listener
}

/** Something happened that only a bug explains. `tag` names the culprit. */
export function reportFailure(tag: string, error: unknown): void {
  console.warn(`[${tag}]`, error)
  report?.(tag, error)
}

/** Runs a step that should never throw, and gives its result. If it does throw, that is reported. */
export function attempt<Result>(tag: string, step: () => Result): Result | undefined {
  try {
    return step()
  } catch (error) {
    reportFailure(tag, error)
    return undefined
  }
}

/** The same for a step that waits: the promise never rejects. */
export async function attemptAsync<Result>(
  tag: string,
  step: () => Result | Promise<Result>,
): Promise<Result | undefined> {
  try {
    return await step()
  } catch (error) {
    reportFailure(tag, error)
    return undefined
  }
}

/** For a step that the world can refuse (the line, a permission, a full disk): only the console hears of that. */
export async function mayFail<Result>(tag: string, step: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await step()
  } catch (error) {
    console.warn(`[${tag}]`, error)
    return undefined
  }
}
