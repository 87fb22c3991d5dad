/** Inside a shell: has the live-update plugin fetch the newest bundle, start from it next time, and switch to it now. */

import { local } from '@/net/storage'
import type { PluginHandle } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'

export interface OtaManifest {
  bundleId: string
  url?: unknown
  checksum?: unknown
  /** The version of the front end in the bundle. */
  app?: unknown
  rolloutPercentage?: unknown
}

export interface BundleOptions {
  liveUpdate: PluginHandle
  /** Empty until the app has booted. */
  appVersion(): string
  withinRollout(percentage: unknown): boolean
  readManifest(applying?: boolean): Promise<OtaManifest>
}

export interface Bundles {
  /** Calls that overlap share one reading. */
  check(): Promise<'latest' | 'ready' | 'busy'>
  /** `mayReload` is asked at the last moment; after a no, the bundle stays prepared. */
  apply(mayReload?: () => boolean): Promise<'latest' | 'ready' | 'updating' | 'busy'>
  /** For a page that outlived its reload: whether the new bundle runs after all. */
  confirm(): Promise<boolean>
  failed(): void
}

/** A manifest that names another bundle at every reading fails the switch after this many. */
const ROUNDS_MAX = 5

export function createMobileOta({ liveUpdate, appVersion, withinRollout, readManifest }: BundleOptions): Bundles {
  /** Downloaded, and set as the shell's next bundle. */
  let target: OtaManifest | undefined
  let flight: Promise<'latest' | 'ready'> | undefined
  let applying = false

  async function ask(operation: string, ...args: unknown[]): Promise<unknown> {
    if (!liveUpdate[operation]) throw new Error(`The shell cannot ${operation}`)
    return liveUpdate[operation](...args)
  }

  /** Always the plugin's word: the shell may have gone back to an earlier bundle by itself. */
  async function current(): Promise<string | null> {
    const bundleId = asText(asRecord(await ask('getCurrentBundle')).bundleId)
    if (bundleId) local.set('ew_ota_installed', bundleId)
    return bundleId || null
  }

  function contentIncludes({ app }: OtaManifest): boolean {
    return version(app) > 0 && version(appVersion()) >= version(app)
  }

  async function prepare(manifest: OtaManifest): Promise<'latest' | 'ready'> {
    const { bundleId, url, checksum } = manifest
    const running = await current()
    if (running === bundleId || contentIncludes(manifest) || !withinRollout(manifest.rolloutPercentage)) {
      // Or a bundle that was withdrawn would come in at the next start.
      if (target && target.bundleId !== running) await ask('setNextBundle', { bundleId: running })
      target = undefined
      return 'latest'
    }
    if (target?.bundleId !== bundleId) {
      // Without one the plugin would run whatever it is given.
      if (!asText(checksum).trim()) throw new Error('The manifest has no checksum')
      await ask('downloadBundle', { url, bundleId, checksum, artifactType: 'zip' })
      await ask('setNextBundle', { bundleId })
    }
    target = manifest
    return 'ready'
  }

  /** One tap is one switch, so it goes to the bundle that two readings in a row agree on. */
  async function switchToNewest(mayReload: () => boolean): Promise<'latest' | 'ready' | 'updating'> {
    await flight
    let manifest = await readManifest(true)
    for (let round = 0; round < ROUNDS_MAX; round++) {
      if ((await prepare(manifest)) === 'latest') return 'latest'
      manifest = await readManifest(true)
      if (manifest.bundleId !== target?.bundleId || !withinRollout(manifest.rolloutPercentage)) continue
      if (!mayReload()) return 'ready'
      await ask('reload')
      return 'updating'
    }
    throw new Error('The manifest does not settle')
  }

  return {
    async check() {
      if (applying) return 'busy'
      flight ??= readManifest()
        .then(prepare)
        .finally(() => {
          flight = undefined
        })
      return flight
    },

    async apply(mayReload = () => true) {
      if (applying) return 'busy'
      applying = true
      try {
        const answer = await switchToNewest(mayReload)
        applying = answer === 'updating'
        return answer
      } catch (error) {
        applying = false
        throw error
      }
    },

    async confirm() {
      const wanted = target
      if (!wanted) return true
      // The shell may have switched folders while the old page still runs.
      if ((await current()) !== wanted.bundleId || (version(wanted.app) > 0 && !contentIncludes(wanted))) return false
      target = undefined
      applying = false
      return true
    },

    failed(): void {
      applying = false
    },
  }
}

/** Stricter than on the web: "v756-beta" is no version. */
function version(text: unknown): number {
  return Number(/^v?(\d+)$/.exec(String(text))?.[1] ?? 0)
}
