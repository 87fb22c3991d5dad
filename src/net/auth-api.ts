/** The account calls. They resolve with every reply, whatever its status, and reject only when none arrives. */

import { apiBase, backendToken } from './backend'
import { type JsonReply, requestJson } from './request'

export type AuthReply = JsonReply

const TIMEOUT_MS = 12_000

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
