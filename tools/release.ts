/** The build's last step. From what was really emitted it writes the service worker and the version record. */

import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin, Rolldown } from 'vite'
import type { Release } from '../src/util/release.ts'
import { compileScript } from './classic-scripts.ts'
import { RELEASE } from './release-number.ts'

type Files = Map<string, Buffer>

const APP_PAGE = '/index.html'
/** By this the worker knows its own release's page from another's, and from a host's notice in its place. */
const BUILD_SLOT = '<meta name="build" content="'
const NEVER_STORED = /^\/(oss-notices\.json|assets\/.*\.webp)$/
/** Most people never need these: what draws documents and stars, an installed app's icons. */
const AT_FIRST_USE = /^\/(vendor\/(pdf\/|three)|icon-(?!180))/
/** What only the phone shells run. They have no worker. */
export const SHELLS_ONLY =
  /^\/(vendor\/capacitor|mobile-ota|staged-rollout|assets\/(native-(call|chat|push|update|media)|cosmos-save|viewer-save|media-menu)-)/
/** No installation waits for a vendor file of more than this. */
const HEAVY_BYTES = 500_000

/** For a browser that met a built app on this port before, and would go on showing that. */
const WORKER_THAT_LEAVES = `
  addEventListener('install', () => skipWaiting())
  addEventListener('activate', (event) => event.waitUntil((async () => {
    await registration.unregister()
    for (const name of await caches.keys()) await caches.delete(name)
    for (const page of await clients.matchAll()) page.navigate(page.url)
  })()))`

export function release(src: string): Plugin {
  return {
    name: 'release',
    applyToEnvironment: ({ name }) => name === 'client',
    configureServer({ middlewares }) {
      middlewares.use('/sw.js', (_, response) =>
        response.setHeader('content-type', 'text/javascript').end(WORKER_THAT_LEAVES),
      )
    },
    generateBundle: {
      order: 'post',
      async handler(_, bundle) {
        const described = describe(filesOf(bundle, this.environment.config.publicDir))
        const { code } = await compileScript(src, 'sw.ts', { __RELEASE__: JSON.stringify(described) })
        const page = bundle[APP_PAGE.slice(1)]
        if (page?.type !== 'asset') throw new Error('The build has no page')
        page.source = String(page.source).replace(BUILD_SLOT, BUILD_SLOT + described.build)
        const record = { app: RELEASE, sw: RELEASE, build: described.build }
        this.emitFile({ type: 'asset', fileName: 'sw.js', source: code })
        this.emitFile({ type: 'asset', fileName: 'version.json', source: JSON.stringify(record) })
      },
    },
  }
}

function describe(files: Files): Release {
  const paths = [...files.keys()].sort()
  const digestOf = (path: string) => digest(files.get(path) ?? '')
  const isHeavy = (path: string) => (files.get(path)?.length ?? 0) > HEAVY_BYTES
  const isAhead = (path: string) => !AT_FIRST_USE.test(path) && !SHELLS_ONLY.test(path)

  const vendor = paths.filter((path) => path.startsWith('/vendor/'))
  const shell = paths.filter((path) => !vendor.includes(path) && !NEVER_STORED.test(path) && !standsAlone(path, files))
  return {
    app: RELEASE,
    build: digest(paths.map((path) => path + digestOf(path)).join()),
    precache: shell.filter(isAhead).map((path) => (path === APP_PAGE ? '/' : path)),
    onDemand: shell.filter((path) => !isAhead(path)),
    vendor: Object.fromEntries(vendor.map((path) => [path, digestOf(path)])),
    vendorPrecache: vendor.filter((path) => isAhead(path) && !isHeavy(path)),
    heavyVendor: vendor.filter((path) => isAhead(path) && isHeavy(path)),
  }
}

/** The other pages, and what only they name. */
function standsAlone(path: string, files: Files): boolean {
  if (path.endsWith('.html')) return path !== APP_PAGE
  const namedBy = [...files].filter(([page, bytes]) => page.endsWith('.html') && bytes.includes(`"${path}"`))
  return namedBy.length > 0 && namedBy.every(([page]) => page !== APP_PAGE)
}

function filesOf(bundle: Rolldown.OutputBundle, publicDir: string): Files {
  const files: Files = new Map()
  for (const file of Object.values(bundle)) {
    files.set(`/${file.fileName}`, Buffer.from(file.type === 'chunk' ? file.code : file.source))
  }
  for (const name of readdirSync(publicDir, { recursive: true, encoding: 'utf8' })) {
    const file = join(publicDir, name)
    if (statSync(file).isFile()) files.set(`/${name.replaceAll('\\', '/')}`, readFileSync(file))
  }
  return files
}

function digest(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex').slice(0, 16)
}
