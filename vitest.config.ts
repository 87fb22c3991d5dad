/** Three kinds of tests: rules in Node, page parts in Chromium, and whole journeys through the built app. */

import { fileURLToPath } from 'node:url'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findChromium } from './tools/chromium.js'
import { icons } from './tools/icons.ts'
import { languagePacks } from './tools/language-packs.ts'
import { voiceDetector } from './tools/voice-detector.ts'

export default defineConfig({
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  plugins: [languagePacks(), icons(), voiceDetector()],
  test: {
    attachmentsDir: 'test-results/attachments',
    restoreMocks: true,
    unstubGlobals: true,
    projects: [
      {
        extends: true,
        test: {
          name: 'rules',
          include: ['{src,cloud,tools}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
          setupFiles: ['tests/support/english.ts'],
          testTimeout: 30_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'page',
          include: ['src/**/*.browser.test.ts'],
          setupFiles: ['tests/support/english.ts', 'tests/support/fresh-page.ts'],
          testTimeout: 30_000,
          expect: { poll: { timeout: 5000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotDirectory: 'test-results/page',
            provider: playwright({ actionTimeout: 10_000, launchOptions: { executablePath: findChromium() } }),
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
          testTimeout: 120_000,
          hookTimeout: 30_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
    ],
  },
})
