/** A short bad day: forty lines from two devices while ten things go wrong. `npm run chaos` has the long one. */

import { liveThrough } from './bad-day/day'
import { SHORT_DAY } from './bad-day/plan'
import { closeDay } from './bad-day/report'
import { test } from './support/journey'

/** Has lines typed while refused and offline, a cut, a restart, a freeze, a reload in a send, and frames lost. */
const SEED = 3418

test('a bad day loses nothing, doubles nothing and leaves no mark', { timeout: 300_000 }, async ({ cloud, device }) => {
  closeDay(await liveThrough(SEED, SHORT_DAY, { cloud, device }), 'npx vitest run tests/bad-day.spec.ts')
})
