/** Puts a service on a port of this machine, and takes it off again. */

import { once } from 'node:events'
import { createServer } from 'node:http'
import { handleRequest } from './http'
import type { Service } from './service'
import { allLines, CLOSE_RESTARTING, handleUpgrade } from './socket'
import { hangUp } from './socket/line'

export interface Host {
  url: string
  close(): void
}

const ADDRESS = '127.0.0.1'

/** Port 0 takes any that is free. */
export async function listen(service: Service, port: number): Promise<Host> {
  const server = createServer((request, response) => handleRequest(service, request, response))
  server.on('upgrade', (request, stream, head) => handleUpgrade(service, request, stream, head))
  await once(server.listen(port, ADDRESS), 'listening')

  const address = server.address()
  return {
    url: `http://${ADDRESS}:${typeof address === 'object' ? address?.port : port}`,
    close() {
      shutDown(service)
      server.close().closeAllConnections()
    },
  }
}

/** The devices hear that the service will be back, and keep trying. */
export function shutDown(service: Service): void {
  for (const line of allLines(service)) hangUp(line, CLOSE_RESTARTING)
  service.clock.stop()
}
