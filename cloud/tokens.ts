/** Session tokens: the claims as base64url JSON, a ".", and their signature. */

import { createHmac } from 'node:crypto'
import { asNumber, asRecord, asText, parseJson } from '@/util/read'
import type { Service } from './service'
import type { Account } from './store'

/** A "verify" token opens nothing but the way to a verified address. */
export type TokenKind = 'account' | 'anonymous' | 'verify'

export interface Bearer {
  account: Account
  verifyOnly: boolean
}

export function issueToken(service: Service, account: Account, kind: TokenKind = 'account'): string {
  // Rising even within one second: no two tokens are alike, and a revocation can tell the earlier from the later.
  const iat = Math.max(nowSec(service), account.lastIssued + 1)
  account.lastIssued = iat
  const exp = nowSec(service) + service.policy.tokenLifeSec
  const claims = Buffer.from(JSON.stringify({ uid: account.uid, iat, exp, kind })).toString('base64url')
  return `${claims}.${signature(service, claims)}`
}

/** Whose token this is; nothing when it is forged, expired or revoked, or when its account is gone. */
export function bearerOf(service: Service, token: string): Bearer | undefined {
  const { uid, iat, exp, kind } = claimsOf(service, token)
  const account = service.accounts.get(asText(uid))
  if (!account || (asNumber(exp) ?? 0) <= nowSec(service) || (asNumber(iat) ?? 0) <= account.revokedUpTo) return
  return { account, verifyOnly: kind === 'verify' }
}

export function isOfDeletedAccount(service: Service, token: string): boolean {
  return service.deletedUids.has(asText(claimsOf(service, token).uid))
}

/** Ends every token issued so far, also those of an earlier run. */
export function revokeTokens(service: Service, account: Account): void {
  account.lastIssued = Math.max(account.lastIssued, nowSec(service))
  account.revokedUpTo = account.lastIssued
}

function claimsOf(service: Service, token: string): Record<string, unknown> {
  const [claims = ''] = token.split('.')
  if (token !== `${claims}.${signature(service, claims)}`) return {}
  return asRecord(parseJson(Buffer.from(claims, 'base64url').toString()))
}

function signature({ secret }: Service, claims: string): string {
  return createHmac('sha256', secret).update(claims).digest('base64url')
}

function nowSec({ clock }: Service): number {
  return Math.floor(clock.now() / 1000)
}
