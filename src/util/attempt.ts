/** A guarded step: its failure is named to the developer and goes no further. */

/** Runs `step` and gives its result, or nothing when it threw. `tag` names the culprit in the console. */
export function attempt<Result>(tag: string, step: () => Result): Result | undefined {
  try {
    return step()
  } catch (error) {
    console.warn(`[${tag}]`, error)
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
    console.warn(`[${tag}]`, error)
    return undefined
  }
}
