/** Finds the Chromium that tests and measurements drive. */

import { findProgram, installIfAllowed } from './programs.js'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
const LEAN = 'chromium-headless-shell'

/** The browser named by `CHROMIUM`, else the first one on the PATH. */
export function findChromium() {
  return process.env.CHROMIUM || findProgram(...NAMES)
}

/** The same engine without the browser around it, for less than half the work; where it is missing, the whole browser. */
export function findLeanChromium() {
  return process.env.CHROMIUM || findProgram(LEAN) || findChromium()
}

/** Installs what is missing where that is allowed (Debian, as root). Without any Chromium it says what to do and stops. */
export function ensureChromium() {
  const isWhole = process.env.CHROMIUM || (findProgram(LEAN) && findChromium())
  if (!isWhole) installIfAllowed(`chromium ${LEAN} fonts-noto-cjk`)
  if (findChromium()) return
  console.error('No Chromium found. Install Chromium or Chrome and put it on the PATH, or set CHROMIUM to its file.')
  process.exit(1)
}
