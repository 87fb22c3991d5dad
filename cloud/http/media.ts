/** Files in and out: `/upload`, and the three media folders, which only their owner can read. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { asText } from '@/util/read'
import { UPLOAD_MAX_BYTES } from '@/util/upload-rules'
import { storeFile } from '../files'
import type { Service } from '../service'
import type { Account } from '../store'
import { bearerOf } from '../tokens'
import { type Answer, addressOf, fail, ok, tokenOf } from './exchange'

export const MEDIA_PATH = /^\/(?:uploads|relay-files|voice)\//

const PLAIN_TYPE = /^[\w.+-]+\/[\w.+-]+(?:; ?charset=[\w-]+)?$/
/** A browser's own players need their origin. Anything else that is opened by its address gets none. */
const PLAYED = /^(?:application\/pdf|(?:video|audio)\/[\w.-]+)$/i
const PIECE_BYTES = 16_384

/** The whole body is read first: a browser that is still sending takes an early answer for a cut line. */
export async function takeUpload(service: Service, request: IncomingMessage): Promise<Answer> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request) {
    size += piece.length
    if (size <= UPLOAD_MAX_BYTES) pieces.push(piece)
    await service.policy.pace?.(piece.length)
  }
  const account = ownerOf(service, tokenOf(request))
  if (!account) return fail(401, 'unauthorized')
  if (size > UPLOAD_MAX_BYTES) return fail(413, 'too_big')

  const query = addressOf(request).searchParams
  const name = query.get('name') || 'file'
  const mime = query.get('mime') || 'application/octet-stream'
  const { path, url } = storeFile(account, 'uploads', { bytes: Buffer.concat(pieces), name, mime })
  return ok({ path, name, mime, url })
}

/** Gives the refusal, or nothing once the file is sent. */
export async function serveMedia(
  service: Service,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<Answer | undefined> {
  const cookie = service.policy.takesMediaCookie ? /(?:^|; )ew_media=([^;]*)/.exec(request.headers.cookie ?? '') : null
  const account = ownerOf(service, tokenOf(request) || asText(cookie?.[1]))
  if (!account) return fail(401, 'unauthorized')
  const file = account.files.get(addressOf(request).pathname)
  if (!file) return fail(404, 'not_found')

  const size = file.bytes.length
  const range = rangeOf(request.headers.range, size)
  if (range && range.start >= range.end) {
    response.setHeader('Content-Range', `bytes */${size}`)
    return fail(416, 'bad_range')
  }
  const body = file.bytes.subarray(range?.start, range?.end)
  response.writeHead(range ? 206 : 200, {
    'Content-Type': PLAIN_TYPE.test(file.mime) ? file.mime : 'application/octet-stream',
    'Content-Length': body.length,
    'Accept-Ranges': 'bytes',
    // Nothing of one person stays in a browser that the next may use.
    'Cache-Control': 'no-store',
    'X-Content-Type-Options': 'nosniff',
    ...(!PLAYED.test(file.mime) && { 'Content-Security-Policy': 'sandbox' }),
    ...(range && { 'Content-Range': `bytes ${range.start}-${range.end - 1}/${size}` }),
  })

  let sent = 0
  for (; service.policy.pace && request.method === 'GET' && sent < body.length; sent += PIECE_BYTES) {
    const piece = body.subarray(sent, sent + PIECE_BYTES)
    await service.policy.pace(piece.length)
    response.write(piece)
  }
  response.end(body.subarray(sent))
  return undefined
}

function ownerOf(service: Service, token: string): Account | undefined {
  const bearer = bearerOf(service, token)
  return bearer?.verifyOnly ? undefined : bearer?.account
}

/** "bytes=2-5", "bytes=2-" or the last few, "bytes=-5". `end` is the first byte that is left out. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (first) return { start: Number(first), end: last ? Math.min(Number(last) + 1, size) : size }
  return last ? { start: Math.max(0, size - Number(last)), end: size } : undefined
}
