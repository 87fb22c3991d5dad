/** Runs the local service inside the development server, on the same port, and starts it afresh when its code changes. */

import { fileURLToPath } from 'node:url'
import { isRunnableDevEnvironment, type Plugin, type ViteDevServer } from 'vite'
import type * as Dev from '../cloud/dev.ts'

type DevService = ReturnType<typeof Dev.createDevService>

const ENTRY = fileURLToPath(new URL('../cloud/dev.ts', import.meta.url))

export function devCloud(): Plugin {
  let running: Promise<DevService> | undefined

  function service(server: ViteDevServer): Promise<DevService> {
    // All callers share one promise, so requests that arrive during the start wait for the same
    // service. A failed start is forgotten, and the next request tries again.
    running ??= load(server).catch((error: unknown) => {
      running = undefined
      throw error
    })
    return running
  }

  function close(): void {
    // A service that is still loading is closed as soon as it is there. Its failure is dropped
    // here, since whoever asked for it gets the error.
    running?.then((old) => old.close()).catch(() => {})
    running = undefined
  }

  return {
    name: 'dev-cloud',
    apply: 'serve',
    configureServer(server) {
      server.middlewares.use((request, response, next) => {
        service(server).then((cloud) => cloud.request(request, response, next), next)
      })
      server.httpServer?.on('upgrade', (request, stream, head) => {
        // Vite's own sockets for hot updates arrive on the same server and name such a protocol;
        // they are left to Vite.
        if (request.headers['sec-websocket-protocol']?.startsWith('vite-')) return
        service(server).then(
          (cloud) => cloud.upgrade(request, stream, head),
          () => stream.destroy(),
        )
      })
      server.httpServer?.on('listening', () => {
        // Starts the service along with the server instead of at the first request. An error is
        // only logged, and the server stays up.
        service(server).catch((error: unknown) => console.error(error))
      })
      server.httpServer?.on('close', close)
    },
    hotUpdate({ modules }) {
      // Called for each environment, but the service's code runs in `ssr`. An empty list means
      // that the changed file is no part of it.
      if (this.environment.name !== 'ssr' || modules.length === 0) return
      close()
      // Otherwise the next import would return the modules already evaluated, with the old code.
      // The new service starts when the next request asks for it.
      if (isRunnableDevEnvironment(this.environment)) this.environment.runner.clearCache()
      // An empty list tells Vite that nothing is left to update in this environment.
      return []
    },
  }
}

async function load({ environments: { ssr }, config }: ViteDevServer): Promise<DevService> {
  if (!isRunnableDevEnvironment(ssr)) throw new Error('The "ssr" environment cannot run the local service.')
  const { createDevService } = await ssr.runner.import<typeof Dev>(ENTRY)
  return createDevService((line) => config.logger.info(`  ${line}`))
}
