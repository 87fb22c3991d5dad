/** The account calls. They resolve with every reply, whatever its status, and reject only when none arrives. */

import { type MessageKey, t } from '@/i18n'
import { asText } from '@/util/read'
import { table } from '@/util/table'
import { apiBase, backendToken } from './backend'
import { type JsonReply, requestJson } from './request'

export type AuthReply = JsonReply

const TIMEOUT_MS = 12_000

const ERROR_TEXTS = table<MessageKey>({
  bad_email: 'auth.err.bad_email',
  weak_password: 'auth.err.weak_password',
  email_taken: 'auth.err.email_taken',
  bad_credentials: 'auth.err.bad_credentials',
  bad_code: 'auth.err.bad_code',
  bad_token: 'auth.err.bad_token',
  rate: 'auth.err.rate',
  network: 'auth.err.network',
  code_expired: 'auth.err.code_expired',
  code_too_many: 'auth.err.code_too_many',
})

/** The service sends a new code by itself; these are for when it says that the mail did not go out. */
const UNSENT_MAIL_TEXTS = table<MessageKey>({
  code_expired: 'auth.err.code_expired_resend',
  code_too_many: 'auth.err.code_too_many_resend',
})

export function authPost(path: string, body: object = {}, authenticate = false): Promise<AuthReply> {
  return authPostAs(path, body, authenticate ? backendToken() : '')
}

/** With a token other than the one in use: a remembered account's, or one that may only verify. */
export function authPostAs(path: string, body: object, token: string): Promise<AuthReply> {
  return requestJson(apiBase() + path, { method: 'POST', timeoutMs: TIMEOUT_MS, token, body })
}

export function authGet(path: string, authenticate = false): Promise<AuthReply> {
  const token = authenticate ? backendToken() : ''
  return requestJson(apiBase() + path, { method: 'GET', timeoutMs: TIMEOUT_MS, token })
}

/** The text for one of the service's error codes, or for "rate" and "network". */
export function authErr(code: unknown, body?: { emailSent?: unknown }): string {
  const name = asText(code)
  const unsent = body?.emailSent === false ? UNSENT_MAIL_TEXTS[name] : undefined
  return t(unsent ?? ERROR_TEXTS[name] ?? 'auth.err.generic')
}
