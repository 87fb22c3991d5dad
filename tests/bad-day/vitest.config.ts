/** The full bad day is a journey too long for CI. A seed mostly waits, so several run side by side. */

import { defineConfig } from 'vitest/config'
import usual from '../../vitest.config.ts'

export default defineConfig({
  ...usual,
  test: {
    include: ['tests/bad-day/chaos.ts'],
    globalSetup: ['tests/support/build-app.ts'],
    maxConcurrency: Number(process.env.CHAOS_AT_ONCE),
    // On a busy machine a day of less than three minutes has taken more than twenty.
    testTimeout: 60 * 60_000,
    hookTimeout: 60_000,
    reporters: 'verbose',
  },
})
