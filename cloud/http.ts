/** Every request: the endpoints first, then the app's files. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { asRecord, parseJson } from '@/util/read'
import { table } from '@/util/table'
import { serveAppFile } from './http/app-files'
import { authEndpoints } from './http/auth'
import { type Answer, addressOf, fail, isLoopback } from './http/exchange'
import { historyEndpoints } from './http/history'
import { releaseEndpoints } from './http/releases'
import type { Service } from './service'

const ENDPOINTS = table({ ...authEndpoints, ...historyEndpoints, ...releaseEndpoints })

/** `otherwise` gets the requests that are none of the service's. */
export function handleRequest(
  service: Service,
  request: IncomingMessage,
  response: ServerResponse,
  otherwise = () => respond(response, fail(404, 'not_found')),
): void {
  route(service, request, response, otherwise).catch((error: unknown) => {
    if (!request.errored) console.error('[cloud]', error)
    if (!response.headersSent) respond(response, fail(500, 'internal'))
  })
}

export function respond(response: ServerResponse, { status, body, location }: Answer): void {
  response.writeHead(status, {
    'Cache-Control': 'no-store',
    ...(body && { 'Content-Type': 'application/json' }),
    ...(location && { Location: location }),
  })
  response.end(body && JSON.stringify(body))
}

async function route(service: Service, request: IncomingMessage, response: ServerResponse, otherwise: () => void) {
  const { method, headers } = request
  if (!isLoopback(headers.host)) return respond(response, fail(403, 'forbidden'))
  if (allowLoopbackOrigin(request, response) && method === 'OPTIONS') return respond(response, { status: 204 })
  if (await service.tap?.intercepts(request, response)) return

  const { pathname, searchParams: query } = addressOf(request)
  const endpoint = ENDPOINTS[`${method} ${pathname}`]
  if (endpoint) {
    const body = asRecord(parseJson(await text(request)))
    const token = headers.authorization?.replace(/^Bearer /i, '') ?? ''
    return respond(response, endpoint({ service, origin: `http://${headers.host}`, query, body, token }))
  }
  const served = (method === 'GET' || method === 'HEAD') && (await serveAppFile(service, request, response))
  if (!served) otherwise()
}

/** A page on another port of this machine may call, with its bearer and without cookies. */
function allowLoopbackOrigin({ headers: { origin } }: IncomingMessage, response: ServerResponse): boolean {
  if (!origin || !isLoopback(origin.replace(/^https?:\/\//, ''))) return false
  response.setHeader('Access-Control-Allow-Origin', origin).setHeader('Vary', 'Origin')
  response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type, cache-control')
  return true
}
