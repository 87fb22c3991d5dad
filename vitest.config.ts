/** Three kinds of tests: rules in Node, page parts in Chromium, and whole journeys through the built app. */

import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'
import { findLeanChromium } from './tools/chromium.js'
import { icons } from './tools/icons.ts'
import { languagePacks } from './tools/language-packs.ts'
import { voiceDetector } from './tools/voice-detector.ts'

/** Files start by their size, as long as no earlier run has noted their times. These are small and take long. */
const SMALL_AND_SLOW = /\/(bad-day|other-engines|roads-to-a-release|tour)\.spec\.ts$/

class SlowestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isSlow = ({ moduleId }: TestSpecification) => SMALL_AND_SLOW.test(moduleId)
    return (await super.sort(files)).toSorted((a, b) => Number(isSlow(b)) - Number(isSlow(a)))
  }
}

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [languagePacks(), icons(), voiceDetector()],
  test: {
    attachmentsDir: 'test-results/attachments',
    restoreMocks: true,
    unstubGlobals: true,
    sequence: { sequencer: SlowestFirst },
    // These end what hangs, on the busiest machine too. No verdict depends on them.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          include: ['{src,cloud,tools}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
          setupFiles: ['tests/support/english.ts'],
        },
      },
      {
        extends: true,
        test: {
          name: 'page',
          include: ['src/**/*.browser.test.ts'],
          setupFiles: ['tests/support/english.ts', 'tests/support/fresh-page.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotDirectory: 'test-results/page',
            provider: playwright({ actionTimeout: 60_000, launchOptions: { executablePath: findLeanChromium() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'journeys',
          include: ['tests/**/*.spec.ts'],
          globalSetup: ['tests/support/build-app.ts'],
          // After the others: a dozen browsers that start together starve each other.
          sequence: { groupOrder: 1 },
          // One process runs many files, with one browser and one copy of the service's modules.
          isolate: false,
        },
      },
    ],
  },
})
