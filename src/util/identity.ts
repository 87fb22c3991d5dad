/** "Still the same person?" Work that waits asks this afterwards, so that one person's result never reaches the next. */

let generation = 0

/**
 * Remembers who is here now; the result tells whether they still are.
 *
 *     const samePerson = watchIdentity()
 *     const page = await fetchPage()
 *     if (!samePerson()) return
 */
export function watchIdentity(): () => boolean {
  const started = generation
  return () => started === generation
}

/** Ends the current identity: everything that began before this call is stale. */
export function bumpIdentityGeneration(): void {
  generation++
}
