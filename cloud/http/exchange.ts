/** What an endpoint is given and what it gives back. */

import type { IncomingMessage } from 'node:http'
import type { Fields, Service } from '../service'
import type { Account } from '../store'
import { bearerOf } from '../tokens'

export interface Call {
  service: Service
  /** Where the device reached the service. */
  origin: string
  path: string
  query: URLSearchParams
  body: Fields
  token: string
}

export interface Answer {
  status: number
  body?: Fields
  location?: string
}

export type Endpoint = (call: Call) => Answer

/** By method and path: "GET /version.json". A last step of "*" stands for any. */
export type Endpoints = Record<string, Endpoint>

const LOOPBACK_HOST = /^(localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i

export function ok(body: Fields = {}): Answer {
  return { status: 200, body: { ok: true, ...body } }
}

export function fail(status: number, error: string, more: Fields = {}): Answer {
  return { status, body: { ok: false, error, ...more } }
}

/** An endpoint for the bearer of a full token. */
export function signedIn(endpoint: (account: Account, call: Call) => Answer): Endpoint {
  return (call) => {
    const bearer = bearerOf(call.service, call.token)
    return bearer && !bearer.verifyOnly ? endpoint(bearer.account, call) : fail(401, 'unauthorized')
  }
}

/** Any other name in `Host` means that a foreign page has pointed its own name at this machine. */
export function isLoopback(host = ''): boolean {
  return LOOPBACK_HOST.test(host)
}

/** Only a page on this machine, or in a shell, may call: anybody can make a token, whose secret is public. */
export function isOwnOrigin(origin: string): boolean {
  return isLoopback(origin.replace(/^[\w.+-]+:\/\//, ''))
}

export function tokenOf({ headers }: IncomingMessage): string {
  return headers.authorization?.replace(/^Bearer /i, '') ?? ''
}

/** Where the device reached the service. */
export function originOf({ headers, socket }: IncomingMessage): string {
  return `${'encrypted' in socket ? 'https' : 'http'}://${headers.host}`
}

/** Path and query of a request; the origin of the result means nothing. */
export function addressOf({ url = '/' }: IncomingMessage): URL {
  return new URL(`http://service/${url.replace(/^\//, '')}`)
}
