/** The full bad day, for each of the seeds that `npm run chaos` was asked for. */

import { join } from 'node:path'
import { afterAll, beforeAll, inject } from 'vitest'
import { buildInto } from '../support/build-app'
import { expect, test } from '../support/journey'
import { LOST_ON_THE_LINE, liveThrough, type Outcome } from './day'
import { FULL_DAY } from './plan'
import { closeDay, figuresOf, shareInTime } from './report'

/** `--seeds` always replays these. Where the app was at fault, the cause also goes into `causes.spec.ts`. */
const ONCE_FAILED = [2, 3, 4, 8, 9, 10]
const SHARE_IN_TIME_MIN = 0.95
const BUILD_MS = 240_000

const { CHAOS_SEED, CHAOS_SEEDS } = process.env
const firstSeeds = Array.from({ length: Number(CHAOS_SEEDS) }, (_, at) => at + 1)
const seeds = CHAOS_SEED ? CHAOS_SEED.split(',').map(Number) : [...new Set([...firstSeeds, ...ONCE_FAILED])]
const outcomes: Outcome[] = []
const nextHome = join(inject('buildDir'), 'next')
const next = { dir: join(nextHome, 'dist'), version: 'v2' }

beforeAll(() => buildInto(nextHome, { UVRA_RELEASE: next.version }), BUILD_MS)

test.concurrent.for(seeds)('seed %i', async (seed, { cloud, device, expectedErrors }) => {
  expectedErrors.push(LOST_ON_THE_LINE)
  const outcome = await liveThrough(seed, FULL_DAY, { cloud, device, next })
  outcomes.push(outcome)
  closeDay(outcome, `npm run chaos -- --seed ${seed}`)
})

test('95 % of the returns of the line are caught up with in 2 s', () => {
  expect(shareInTime(outcomes)).toBeGreaterThanOrEqual(SHARE_IN_TIME_MIN)
})

afterAll(() => void process.stdout.write(`\n${figuresOf(outcomes)}\n\n`))
