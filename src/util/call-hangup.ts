/** What the end of a call means for the words spoken in it. */

interface HangUp<Result> {
  /** The shell's runtime says goodbye on its own connection. */
  nativeOwned: boolean
  sendCallEnd(): void
  stop(): Result
}

/** Only the user's own hang-up tells the cloud to drop what has not become a turn yet. */
export function hangUpCall<Result>({ nativeOwned, sendCallEnd, stop }: HangUp<Result>): Result {
  if (!nativeOwned) sendCallEnd()
  return stop()
}

/** Words of a call that has ended are not sent. A message recorded outside a call has no generation. */
export function isStaleCallSegment(callGen: number | undefined, currentGen: number): boolean {
  return callGen !== undefined && callGen !== currentGen
}
