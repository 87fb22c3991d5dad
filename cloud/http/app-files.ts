/** Serves the built app as a real host would: compressed, hashed files cached for good, all others checked each time. */

import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import { table } from '@/util/table'
import type { Service } from '../service'
import { addressOf } from './exchange'

const TEXT_TYPES = table({
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
})
const BINARY_TYPES = table({
  '.png': 'image/png',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
})

/** No other site may frame the app or keep a hold on its window. A page of an assistant may write into one that it opens. */
const PAGE_HEADERS = [
  ['Content-Security-Policy', "frame-ancestors 'self'"],
  ['Cross-Origin-Opener-Policy', 'same-origin-allow-popups'],
] as const

const ROOT_SCRIPT = /^\/assets\/app-[\w-]+\.js$/

/** As tight as they go, like a host that packs its files ahead. Here the first visitor waits a moment for it. */
const PACKERS = {
  br: (bytes: Buffer) => promisify(brotliCompress)(bytes),
  gzip: (bytes: Buffer) => promisify(gzip)(bytes, { level: constants.Z_BEST_COMPRESSION }),
}

/** By encoding and content hash, so that nothing is packed twice. */
const packed = new Map<string, Promise<Buffer>>()

/** False when the app has no such file. */
export async function serveAppFile(service: Service, request: IncomingMessage, response: ServerResponse) {
  const { pathname } = addressOf(request)
  const path = pathname === '/' ? '/index.html' : pathname
  const bytes = await contentOf(service, path)
  if (!bytes) return false

  const ending = extname(path)
  const digest = createHash('sha1').update(bytes).digest('base64url')
  const etag = `W/"${service.policy.comparesSizes ? bytes.length.toString(16) : digest}"`
  for (const [name, value] of ending === '.html' ? PAGE_HEADERS : []) response.setHeader(name, value)
  response.setHeader('Content-Type', TEXT_TYPES[ending] ?? BINARY_TYPES[ending] ?? 'application/octet-stream')
  response.setHeader('Cache-Control', path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache')
  response.setHeader('ETag', etag).appendHeader('Vary', 'Accept-Encoding')
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304).end()
    return true
  }

  const encoding = ending in TEXT_TYPES ? encodingFor(request) : undefined
  const body = encoding ? await pack(bytes, encoding, digest) : bytes
  if (encoding) response.setHeader('Content-Encoding', encoding)
  response.setHeader('Content-Length', body.length).end(body)
  return true
}

/** `path` cannot lead out of the folder: its dots were resolved when the address was parsed, and it is not decoded. */
async function contentOf({ appDir, pageScript, policy }: Service, path: string): Promise<Buffer | undefined> {
  if (policy.releaseBroken && ROOT_SCRIPT.test(path)) return Buffer.from("throw new Error('A broken release')")
  const dir = policy.releaseDir || appDir
  const bytes = dir ? await readFile(join(dir, path)).catch(() => undefined) : undefined
  const { pageToken, cloudOrigin } = policy
  if (!bytes || !(pageToken || cloudOrigin || pageScript) || !/\.(html|js)$/.test(path)) return bytes
  let text = String(bytes)
  if (extname(path) === '.html') {
    if (pageToken) text = text.replace('__WS_TOKEN__', pageToken)
    if (pageScript) text = text.replace('<script', () => `<script>${pageScript}</script><script`)
  }
  return Buffer.from(cloudOrigin ? text.replaceAll('__CLOUD_ORIGIN__', cloudOrigin) : text)
}

function encodingFor({ headers }: IncomingMessage): keyof typeof PACKERS | undefined {
  const offers = String(headers['accept-encoding']).split(',')
  const accepted = offers.filter((offer) => !/q=0(\.0*)?\s*$/.test(offer)).map((offer) => offer.split(';')[0]?.trim())
  return (['br', 'gzip'] as const).find((encoding) => accepted.includes(encoding))
}

function pack(bytes: Buffer, encoding: keyof typeof PACKERS, digest: string): Promise<Buffer> {
  const result = packed.get(encoding + digest) ?? PACKERS[encoding](bytes)
  packed.set(encoding + digest, result)
  return result
}
