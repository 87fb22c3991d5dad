/** What the service worker and the page agree on in cache storage. All names are fixed: devices have stored them. */

export const CACHE_PREFIX = 'echowell-'

/** The page's notes to the worker: each body names a release's cache. */
export const ROLLBACK_CACHE = `${CACHE_PREFIX}rollback`
/** The one from which the app is to be served. */
export const ROLLBACK_URL = '/__ew_rollback__'
/** The last one that started. */
export const STARTED_URL = '/__ew_started__'

/** "v756" has the cache "echowell-v756". */
export function cacheOf(version: string): string {
  return `${CACHE_PREFIX}v${verNum(version)}`
}

/** The first run of digits, so that "v12" is newer than "v9"; 0 when there is none. */
export function verNum(version: string): number {
  return Number(/\d+/.exec(version)?.[0] ?? 0)
}

export function isVersionCache(name: string): boolean {
  return /^echowell-v\d+$/.test(name)
}

/** The version caches among `names`, newest first. */
export function versionCaches(names: readonly string[]): string[] {
  return names.filter(isVersionCache).sort((a, b) => verNum(b) - verNum(a))
}
