/** Every request: the endpoints first, then the app's files. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { asRecord, parseJson } from '@/util/read'
import { table } from '@/util/table'
import { serveAppFile } from './http/app-files'
import { authEndpoints } from './http/auth'
import { type Answer, addressOf, fail, isLoopback, isOwnOrigin, originOf, tokenOf } from './http/exchange'
import { historyEndpoints } from './http/history'
import { listEndpoints } from './http/lists'
import { MEDIA_PATH, serveMedia, takeUpload } from './http/media'
import { mirrorEndpoints } from './http/mirror'
import { releaseEndpoints } from './http/releases'
import type { Service } from './service'

const ENDPOINTS = table({
  ...authEndpoints,
  ...historyEndpoints,
  ...listEndpoints,
  ...mirrorEndpoints,
  ...releaseEndpoints,
})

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
  const endpoint = ENDPOINTS[`${method} ${pathname}`] ?? ENDPOINTS[`${method} ${pathname.replace(/[^/]+$/, '*')}`]
  if (endpoint) {
    const body = asRecord(parseJson(await text(request)))
    return respond(
      response,
      endpoint({ service, origin: originOf(request), path: pathname, query, body, token: tokenOf(request) }),
    )
  }
  if (method === 'POST' && pathname === '/upload') return respond(response, await takeUpload(service, request))
  if (method !== 'GET' && method !== 'HEAD') return otherwise()
  if (MEDIA_PATH.test(pathname)) {
    const refusal = await serveMedia(service, request, response)
    if (refusal) respond(response, refusal)
  } else if (!(await serveAppFile(service, request, response))) otherwise()
}

/** A page on another port of this machine may call, with its bearer and without cookies. */
function allowLoopbackOrigin({ headers: { origin } }: IncomingMessage, response: ServerResponse): boolean {
  if (!origin || !isOwnOrigin(origin)) return false
  response.setHeader('Access-Control-Allow-Origin', origin).setHeader('Vary', 'Origin')
  response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type, cache-control')
  return true
}
