/** A short bad day: lines, voices and files from two devices while ten things go wrong. `npm run chaos` has the long one. */

import { LOST_ON_THE_LINE, liveThrough } from './bad-day/day'
import { SHORT_DAY } from './bad-day/plan'
import { closeDay } from './bad-day/report'
import { expect, test } from './support/journey'

/**
 * Chosen so that its troubles meet traffic: acknowledgements are lost, lines wait for a refused line, a page reloads in
 * a send, the service restarts, and a voice message and a file meet a line that is down.
 */
const SEED = 2954

test('a bad day loses nothing, doubles nothing and leaves no mark', { timeout: 900_000 }, async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(LOST_ON_THE_LINE)
  const outcome = await liveThrough(SEED, SHORT_DAY, { cloud, device })
  closeDay(outcome, 'npx vitest run tests/bad-day.spec.ts')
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
