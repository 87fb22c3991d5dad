/** Finds the Chromium that tests and measurements drive. */

import { findProgram, installIfAllowed } from './programs.js'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** The browser named by `CHROMIUM`, else the first one on the PATH. */
export function findChromium() {
  return process.env.CHROMIUM || findProgram(...NAMES)
}

/** Installs a missing Chromium where that is allowed (Debian, as root); elsewhere says what to do and stops. */
export function ensureChromium() {
  if (!findChromium()) installIfAllowed('chromium fonts-noto-cjk')
  if (findChromium()) return
  console.error('No Chromium found. Install Chromium or Chrome and put it on the PATH, or set CHROMIUM to its file.')
  process.exit(1)
}
