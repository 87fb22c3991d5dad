/*
 * Runs the stale-text rule on facts that allow clearing, then on the same facts with one of them
 * changed.
 */
import { expect, test } from 'vitest'
import { STALE_GRACE_MS, shouldClearStaleStatus } from './status-selfheal'

/**
 * Stands exactly at the limit, which counts as stale; one millisecond less, or NaN, does not.
 */
const stuck = {
  activity: 'Thinking…',
  sinceMs: STALE_GRACE_MS,
  speaking: false,
  replying: false,
  thinking: false,
  agentBusy: false,
}

test.each([
  [{}, true],
  [{ sinceMs: STALE_GRACE_MS - 1 }, false],
  [{ sinceMs: Number.NaN }, false],
  [{ activity: '' }, false],
  [{ speaking: true }, false],
  [{ replying: true }, false],
  [{ thinking: true }, false],
  [{ agentBusy: true }, false],
])('a text without a source, but for %o, is cleared: %s', (but, cleared) => {
  expect(shouldClearStaleStatus({ ...stuck, ...but })).toBe(cleared)
})
