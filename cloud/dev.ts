/** `npm run dev`: the demo service without a port of its own, for the development server to put in front of itself. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'
import { createDemo, SIGN_IN_HINT } from './demo'
import { shutDown } from './host'
import { handleRequest } from './http'
import { handleUpgrade } from './socket'

export function createDevService(print: (line: string) => void) {
  const service = createDemo(print)
  print(SIGN_IN_HINT)
  return {
    request: (request: IncomingMessage, response: ServerResponse, next: () => void) =>
      handleRequest(service, request, response, next),
    upgrade: (request: IncomingMessage, stream: Duplex, head: Buffer) => handleUpgrade(service, request, stream, head),
    close: () => shutDown(service),
  }
}
