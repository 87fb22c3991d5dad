/** A short bad day: forty lines from two devices while ten things go wrong. `npm run chaos` has the long one. */

import { liveThrough } from './bad-day/day'
import { SHORT_DAY } from './bad-day/plan'
import { closeDay } from './bad-day/report'
import { expect, test } from './support/journey'

/**
 * Chosen so that its troubles meet traffic: acknowledgements are lost, lines wait for a refused line, a page reloads in
 * a send, and the lost `reply_end` comes after the last new connection, which would have swept its marks away.
 */
const SEED = 74_365

test('a bad day loses nothing, doubles nothing and leaves no mark', { timeout: 900_000 }, async ({ cloud, device }) => {
  closeDay(await liveThrough(SEED, SHORT_DAY, { cloud, device }), 'npx vitest run tests/bad-day.spec.ts')
})

// A long day meets this many times, the short one only by luck.
test('a draft outlasts the loss of the line', async ({ cloud, phone }) => {
  await phone.open('assistant')
  await phone.composer.fill('a thought not yet sent')
  cloud.faults.drop()
  cloud.say('assistant', 'news')
  await phone.bubble('news').waitFor()
  expect(await phone.composer.inputValue()).toBe('a thought not yet sent')
})
