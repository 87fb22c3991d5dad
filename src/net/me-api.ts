/** Requests for what belongs to the signed-in person. They never reject, and never hand one account's data to the next. */

import { isRecord } from '@/util/read'
import { apiBase, backendToken } from './backend'
import { requestJson } from './request'

/** `status` is the server's own; -2 when no reply came, 0 when the account changed on the way. */
export type ApiResult =
  { ok: true; status: 200; result: Record<string, unknown> } | { ok: false; status: number; reason: string }

const TIMEOUT_MS = 15_000
const REASON_MAX = 60

/** A GET; with a body, a POST. */
export async function requestMine(path: string, body?: object): Promise<ApiResult> {
  const token = backendToken()
  if (!token) return { ok: false, status: 401, reason: 'signed_out' }

  const method = body ? 'POST' : 'GET'
  const reply = await requestJson(apiBase() + path, { method, timeoutMs: TIMEOUT_MS, token, body }).catch(() => null)
  if (!reply) return { ok: false, status: -2, reason: 'net' }
  if (backendToken() !== token) return { ok: false, status: 0, reason: 'account_changed' }

  const { status, j } = reply
  if (status === 200 && j.ok === true && isRecord(j.result)) return { ok: true, status, result: j.result }
  return { ok: false, status, reason: String(j.error || j.reason || `http_${status}`).slice(0, REASON_MAX) }
}
