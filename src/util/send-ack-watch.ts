/**
 * Decides whether the time since a send may count as time without an answer: only a window that the page watched
 * awake from start to end. A verdict can be put off, never waived. The caller brings the clock and the timers.
 */

export type AckVerdict = { kind: 'wait'; inMs: number } | { kind: 'no_ack'; quietMs: number }

export const ACK_WINDOW_MS = 8000
/** A timer later than this has slept: some freezes come without any event. */
export const LATE_SKEW_MS = 2500
const EARLY_SLACK_MS = 25

export function createSendAckWatch({ windowMs = ACK_WINDOW_MS, lateSkewMs = LATE_SKEW_MS } = {}) {
  /** Message id → when its window began. */
  const open = new Map<string, number>()
  /** Time has passed unseen since the last question. */
  let blind = false

  function resume(now: number): void {
    blind = false
    for (const cmid of open.keys()) open.set(cmid, now)
  }

  /** Null when the message is no longer waited for. */
  function verdict(cmid: string, now: number): AckVerdict | null {
    if (!open.has(cmid)) return null
    if (blind) resume(now)
    const spent = now - (open.get(cmid) ?? now)
    if (spent + EARLY_SLACK_MS < windowMs) return { kind: 'wait', inMs: windowMs - spent }
    if (spent - windowMs > lateSkewMs) {
      open.set(cmid, now)
      return { kind: 'wait', inMs: windowMs }
    }
    open.delete(cmid)
    return { kind: 'no_ack', quietMs: spent }
  }

  return {
    verdict,
    resume,
    arm(cmid: string, now: number): void {
      if (cmid) open.set(cmid, now)
    },
    settle: (cmid: string): void => void open.delete(cmid),
    suspend(): void {
      blind = true
    },
    clear(): void {
      open.clear()
      blind = false
    },
    pending: () => open.size,
  }
}
