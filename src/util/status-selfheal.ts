/**
 * The backstop for the header's activity text: an end that never came would leave it there for good. The rule can only
 * ever clear: a wrong yes costs one line, which the next frame lights again.
 */

export interface StatusFacts {
  activity: string
  /** How long the text has stood unchanged. */
  sinceMs: number
  speaking: boolean
  replying: boolean
  thinking: boolean
  agentBusy: boolean
}

/** A text may be written a moment before its source is set. */
export const STALE_GRACE_MS = 6000

export function shouldClearStaleStatus(facts: StatusFacts): boolean {
  const alive = facts.speaking || facts.replying || facts.thinking || facts.agentBusy
  return facts.activity !== '' && !alive && facts.sinceMs >= STALE_GRACE_MS
}
