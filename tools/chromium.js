/** Finds the Chromium that tests and measurements drive. */

import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** The browser named by `CHROMIUM`, else the first one on the PATH. */
export function findChromium() {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return process.env.CHROMIUM || NAMES.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
}

/** Installs a missing Chromium where that is allowed (Debian, as root); elsewhere says what to do and stops. */
export function ensureChromium() {
  if (!findChromium() && process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    const install = 'apt-get update && apt-get install -y --no-install-recommends chromium fonts-noto-cjk'
    spawnSync(install, { stdio: 'inherit', shell: true, env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
  }
  if (findChromium()) return
  console.error('No Chromium found. Install Chromium or Chrome and put it on the PATH, or set CHROMIUM to its file.')
  process.exit(1)
}
