/** What a session token says about itself. Nothing is verified here: the service checks every token it receives. */

import { asRecord, asText } from './read'

// Compiled without the DOM library; browsers and Node both have it.
declare function atob(base64: string): string

/** An expiry below this is in seconds. */
const FIRST_EPOCH_MS = 1e12

/** The account id, or "" for anything that is no session token. */
export function tokenIdentity(token: string | null | undefined): string {
  return asText(claimsOf(token).uid)
}

/** The expiry in epoch milliseconds, or 0 when it cannot be read. */
export function tokenExpiry(token: string): number {
  const expiry = Number(claimsOf(token).exp)
  if (!Number.isFinite(expiry) || expiry <= 0) return 0
  return expiry < FIRST_EPOCH_MS ? expiry * 1000 : expiry
}

/** One character per byte. Throws on anything that is no base64url text. */
export function decodeBase64Url(text: string): string {
  const base64 = text.replaceAll('-', '+').replaceAll('_', '/')
  return atob(base64.padEnd(Math.ceil(base64.length / 4) * 4, '='))
}

/** Asked for with every line that is sent, and of one token nearly always. */
let latest: { token: string; claims: Record<string, unknown> } | undefined

function claimsOf(token: string | null | undefined): Record<string, unknown> {
  if (!token) return {}
  if (latest?.token !== token) latest = { token, claims: readClaims(token) }
  return latest.claims
}

function readClaims(token: string): Record<string, unknown> {
  try {
    return asRecord(JSON.parse(decodeBase64Url(token.split('.')[0] ?? '')))
  } catch {
    return {}
  }
}
