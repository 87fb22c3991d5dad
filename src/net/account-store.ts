/**
 * The accounts that were signed in on this device, most recently used first, so that one tap switches back.
 * Every row passes a four-field whitelist on its way in and out: no password can ever be stored here.
 */

import { asList, asNumber, asRecord, asText } from '@/util/read'
import { tokenExpiry, tokenIdentity } from '@/util/token-identity'
import { local } from './storage'

export interface RememberedAccount {
  /** "" while it has not been learnt. */
  uid: string
  email: string
  /** "" means: the password must be typed again. */
  token: string
  /** When the service last confirmed this account here, in epoch milliseconds. */
  at: number
}

/** Names the account that an operation is about, by whatever is known of it. */
export type Who = Partial<Pick<RememberedAccount, 'uid' | 'email' | 'token'>>

export const ACCOUNTS_KEY = 'ew_accounts_v1'
export const MAX_ACCOUNTS = 5

const VERSION = 1
const UID_MAX = 128
const EMAIL_MAX = 254
const TOKEN_MAX = 4096
/** A switch must not start with a token that expires on its way. */
const EXPIRY_MARGIN_MS = 60_000

export function readAccounts(): RememberedAccount[] {
  const stored = asRecord(local.getJson(ACCOUNTS_KEY))
  if (stored.v !== VERSION) return []
  const rows: RememberedAccount[] = []
  for (const row of asList(stored.list).map(cleanRow)) {
    if (row.email && !rows.some((kept) => sameAccount(kept, row))) rows.push(row)
  }
  return rows.slice(0, MAX_ACCOUNTS)
}

/** Puts an account that the service has just confirmed in front; the least recently used one makes room. */
export function rememberAccount(entry: Who, now = Date.now()): RememberedAccount[] {
  const rows = readAccounts()
  const row = cleanRow({ ...entry, uid: entry.uid || tokenIdentity(entry.token), at: now })
  if (!row.email || !row.token) return rows
  row.uid ||= rows.find((known) => sameAccount(known, row))?.uid ?? ''
  // The same address under another uid is an account that was deleted and registered again.
  const others = rows.filter((known) => !sameAccount(known, row) && !sameEmail(known, row))
  return stored([row, ...others.sort((a, b) => b.at - a.at)].slice(0, MAX_ACCOUNTS))
}

export function forgetAccount(who: Who): RememberedAccount[] {
  return stored(readAccounts().filter((row) => !matchesWho(row, who)))
}

export function clearAccountToken(who: Who): RememberedAccount[] {
  return stored(readAccounts().map((row) => (matchesWho(row, who) ? { ...row, token: '' } : row)))
}

export function clearAllTokens(): RememberedAccount[] {
  return stored(readAccounts().map((row) => ({ ...row, token: '' })))
}

/** False when the row no longer holds `oldToken`: it was forgotten, cleared or renewed in the meantime. */
export function renewAccountToken(who: Who, oldToken: string, newToken: string): boolean {
  const rows = readAccounts()
  const row = rows.find((known) => sameAccount(known, who) && known.token === oldToken)
  if (!row || !oldToken || !newToken) return false
  row.token = newToken
  return write(rows)
}

/** The new token in a reply of `/auth/me`, when it belongs to the same account as the one `used`; else "". */
export function renewedToken(reply: { ok?: unknown; uid?: unknown; token?: unknown }, used: string): string {
  const token = cleanToken(reply.token)
  const uid = tokenIdentity(used)
  const sameOwner = uid !== '' && reply.uid === uid && tokenIdentity(token) === uid
  return reply.ok === true && sameOwner && token !== used ? token : ''
}

/** A token whose expiry cannot be read counts as valid. */
export function needsPassword({ token }: RememberedAccount, now = Date.now()): boolean {
  const expiry = tokenExpiry(token)
  return !token || (expiry > 0 && now >= expiry - EXPIRY_MARGIN_MS)
}

/** The uids decide where both are known, else the addresses. */
export function sameAccount(a: Who, b: Who): boolean {
  return a.uid && b.uid ? a.uid === b.uid : sameEmail(a, b)
}

/** Any one match is enough: better to clear a row too many than to leave one behind. */
export function matchesWho(row: RememberedAccount, who: Who): boolean {
  return same(row.uid, who.uid) || sameEmail(row, who) || same(row.token, who.token)
}

function sameEmail(a: Who, b: Who): boolean {
  return same(a.email?.trim().toLowerCase(), b.email?.trim().toLowerCase())
}

function same(a: string | undefined, b: string | undefined): boolean {
  return Boolean(a) && a === b
}

function cleanRow(raw: unknown): RememberedAccount {
  const { uid, email, token, at } = asRecord(raw)
  return {
    uid: asText(uid).slice(0, UID_MAX),
    email: asText(email).trim().slice(0, EMAIL_MAX),
    token: cleanToken(token),
    at: asNumber(at) ?? 0,
  }
}

/** A token that is too long is dropped: cut, it would be no token either. */
function cleanToken(raw: unknown): string {
  const token = asText(raw)
  return token.length > TOKEN_MAX || /\s/.test(token) ? '' : token
}

function stored(rows: RememberedAccount[]): RememberedAccount[] {
  write(rows)
  return rows
}

function write(rows: RememberedAccount[]): boolean {
  if (rows.length > 0) return local.setJson(ACCOUNTS_KEY, { v: VERSION, list: rows.map(cleanRow) })
  local.remove(ACCOUNTS_KEY)
  return true
}
