/** Puts a service on a port of this machine, and takes it off again. */

import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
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
export async function listen(service: Service, port: number, tls = false): Promise<Host> {
  const onRequest: RequestListener = (request, response) => handleRequest(service, request, response)
  const server = tls ? createSecureServer(await makeCertificate(), onRequest) : createServer(onRequest)
  // An idle connection is the client's to close: a stalled one would else send its next request into ours.
  server.keepAliveTimeout = 0
  server.on('upgrade', (request, stream, head) => handleUpgrade(service, request, stream, head))
  await once(server.listen(port, ADDRESS), 'listening')

  const address = server.address()
  return {
    url: `${tls ? 'https' : 'http'}://${ADDRESS}:${typeof address === 'object' ? address?.port : port}`,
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

/** Signed by nobody, and never kept: a browser will warn of it. */
async function makeCertificate(): Promise<{ key: string; cert: string }> {
  const { generate } = await import('selfsigned')
  const made = await generate([{ name: 'commonName', value: 'localhost' }], { keyType: 'ec', algorithm: 'sha256' })
  return { key: made.private, cert: made.cert }
}
