/** Programs of the machine that the tests need. */

import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/**
 * The first of `names` on the PATH.
 * @param {...string} names
 */
export function findProgram(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(existsSync)
}

/**
 * Only on Debian, as root.
 * @param {string} packages
 */
export function installIfAllowed(packages) {
  if (process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) return
  const install = `apt-get update && apt-get install -y --no-install-recommends ${packages}`
  spawnSync(install, { stdio: 'inherit', shell: true, env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } })
}
