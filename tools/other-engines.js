/** Finds the engines in which one journey runs beside Chromium. */

import { findProgram, installIfAllowed } from './programs.js'

export const findFirefox = () => findProgram('firefox-esr', 'firefox')

/** Each with the Linux packages that bring it. WebKit needs a screen, though nobody looks at it. */
const ENGINES = {
  WebKit: { packages: 'webkit2gtk-driver xvfb', isHere: () => findProgram('WebKitWebDriver') && findProgram('Xvfb') },
  Firefox: { packages: 'firefox-esr', isHere: findFirefox },
}

/**
 * The packages to install before this engine can run; the empty text when it is here.
 * @param {keyof typeof ENGINES} engine
 */
export function missingFor(engine) {
  return ENGINES[engine].isHere() ? '' : ENGINES[engine].packages
}

/** Installs what is missing where that is allowed; elsewhere the journey is skipped in that engine. */
export function ensureOtherEngines() {
  const missing = () => `${missingFor('WebKit')} ${missingFor('Firefox')}`.trim()
  if (missing()) installIfAllowed(missing())
  if (missing()) console.warn(`To run one journey in WebKit and Firefox too, install the Linux packages ${missing()}.`)
}
