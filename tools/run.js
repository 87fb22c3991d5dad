/** The one entry behind every `npm` script. It needs nothing but Node, and installs the rest when it is missing. */

import { spawn, spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { ensureChromium } from './chromium.js'
import { ensureOtherEngines } from './other-engines.js'

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)))

const [task = '', ...rest] = process.argv.slice(2)

/** @type {Record<string, () => Promise<unknown>>} */
const TASKS = {
  build,
  async start() {
    await build()
    await import(new URL('../dist-cloud/start.js', import.meta.url).href)
  },
  async dev() {
    const { createServer } = await import('vite')
    const server = await (await createServer()).listen()
    server.printUrls()
  },
  async test() {
    ensureChromium()
    ensureOtherEngines()
    await all(['tsc', '-b'], ['biome', 'ci', '--error-on-warnings'])
    await all(['vitest', 'run', ...rest])
  },
  async bench() {
    ensureChromium()
    // A build of its own: the floor page is put beside the app, and must not be shipped with it.
    process.env.UVRA_OUT ??= join(ROOT, 'node_modules/.cache/bench')
    await build()
    const { runnerImport } = await import('vite')
    const { module } = await runnerImport('./bench/main.ts', { resolve: { alias: { '@': join(ROOT, 'src') } } })
    await module.bench(join(process.env.UVRA_OUT, 'dist'), rest)
  },
  /** `--seeds 20` for the first twenty, `--seed 7` or `--seed 7,12` for a replay, `--at-once 4` on a small machine. */
  async chaos() {
    const { values } = parseArgs({
      args: rest,
      options: {
        seeds: { type: 'string', default: '20' },
        seed: { type: 'string', default: '' },
        'at-once': { type: 'string', default: '10' },
      },
    })
    Object.assign(process.env, { CHAOS_SEEDS: values.seeds, CHAOS_SEED: values.seed, CHAOS_AT_ONCE: values['at-once'] })
    ensureChromium()
    await all(['vitest', 'run', '--config', 'tests/bad-day/vitest.config.ts'])
  },
  fix: () => all(['biome', 'check', '--write']),
}

const run = TASKS[task]
if (!run) {
  console.error(`Usage: node tools/run.js ${Object.keys(TASKS).join('|')}`)
  process.exit(2)
}
process.chdir(ROOT)
install()
await run()

function install() {
  if (isInstalled()) return
  console.log('Installing packages …')
  // Not `npm ci`, which first empties the folder, also without a network.
  // Errors only: npm would warn that `pdfjs-dist` asks for a newer Node, where it never runs.
  const npm = 'npm install --no-save --include=dev --no-audit --no-fund --loglevel=error'
  const { status } = spawnSync(npm, { stdio: 'inherit', shell: true })
  if (status !== 0) process.exit(status ?? 1)
}

/** Whoever installed them, npm has noted what is there. Of the optional ones each machine has only its own. */
function isInstalled() {
  const here = packagesIn('node_modules/.package-lock.json')
  return Object.entries(packagesIn('package-lock.json')).every(
    ([path, { optional, integrity }]) => !path || optional || (here[path] && here[path].integrity === integrity),
  )
}

/**
 * @param {string} lockFile
 * @returns {Record<string, { optional?: boolean, integrity?: string }>}
 */
function packagesIn(lockFile) {
  try {
    return JSON.parse(readFileSync(lockFile, 'utf8')).packages
  } catch {
    return {}
  }
}

async function build() {
  const { createBuilder } = await import('vite')
  await (await createBuilder({ logLevel: 'warn' })).buildApp()
}

/**
 * Runs installed tools side by side, and ends this process when one of them failed.
 * @param {...[string, ...string[]]} commands
 */
async function all(...commands) {
  const codes = await Promise.all(
    commands.map(([tool, ...args]) => {
      const path = join('node_modules', '.bin', tool)
      const child = spawn(path, args, { stdio: 'inherit', shell: process.platform === 'win32' })
      return new Promise((done) => child.on('close', done))
    }),
  )
  if (codes.some((code) => code !== 0)) process.exit(1)
}
