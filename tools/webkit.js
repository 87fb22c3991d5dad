/** Finds the WebKit in which one journey runs: the iPhone's engine, on a screen that nobody sees. */

import { findProgram, installIfAllowed } from './programs.js'

const PACKAGES = 'webkit2gtk-driver xvfb'

export const NO_WEBKIT = `No WebKit found. To run this journey, install the Linux packages ${PACKAGES}.`

export function hasWebKit() {
  return Boolean(findProgram('WebKitWebDriver') && findProgram('Xvfb'))
}

/** Installs a missing WebKit where that is allowed; elsewhere its journey is skipped. */
export function ensureWebKit() {
  if (!hasWebKit()) installIfAllowed(PACKAGES)
  if (!hasWebKit()) console.warn(NO_WEBKIT)
}
