/** A browser gets the service worker. The shells bring their own pages, and are rid of any worker that was left. */

import { inNativeShell } from './native-shell'
import { asRecord } from './read'
import { CACHE_PREFIX } from './version-cache'

export function applySwPolicy({ serviceWorker }: Partial<Navigator>, win: Partial<Window>) {
  if (!serviceWorker) return 'none'
  if (inNativeShell()) {
    removeWorker(serviceWorker, win.caches).catch((error: unknown) =>
      console.warn('[sw-policy] native-off cleanup failed:', asRecord(error).name),
    )
    return 'native-off'
  }
  serviceWorker.register('/sw.js').catch(() => {
    // A private window, for one. The app then needs its line to start.
  })
  return 'registered'
}

async function removeWorker(workers: ServiceWorkerContainer, storage?: CacheStorage): Promise<void> {
  const registrations = (await workers.getRegistrations?.()) ?? []
  await Promise.all(registrations.map((registration) => registration.unregister()))
  const ours = ((await storage?.keys()) ?? []).filter((name) => name.startsWith(CACHE_PREFIX))
  await Promise.all(ours.map((name) => storage?.delete(name)))
}
