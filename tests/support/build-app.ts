/** Builds the app once for a run of the journeys, into a folder of that run's own. */

import { execFile } from 'node:child_process'
import { mkdtemp, rm, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import type { TestProject } from 'vitest/node'

declare module 'vitest' {
  interface ProvidedContext {
    /** Holds `dist/` and `dist-cloud/`. */
    buildDir: string
  }
}

const RUN = fileURLToPath(new URL('../../tools/run.js', import.meta.url))
const PACKAGES = fileURLToPath(new URL('../../node_modules', import.meta.url))

export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  const buildDir = await mkdtemp(join(tmpdir(), 'uvra-build-'))
  const remove = () => rm(buildDir, { recursive: true, force: true })
  const build = () => buildInto(buildDir)

  await build().catch(async (error: unknown) => {
    await remove()
    throw error
  })
  // The built service imports its WebSocket package, as it would in the project's own folder.
  await symlink(PACKAGES, join(buildDir, 'node_modules'), 'junction')
  project.provide('buildDir', buildDir)
  project.onTestsRerun(build)
  return remove
}

/** In a process of its own: inside the test runner the build would not be a production build. */
export async function buildInto(dir: string, settings: Record<string, string> = {}): Promise<void> {
  const env = { ...process.env, NODE_ENV: 'production', UVRA_OUT: dir, UVRA_BACKSTAGE: '1', ...settings }
  await promisify(execFile)(process.execPath, [RUN, 'build'], { env })
}
