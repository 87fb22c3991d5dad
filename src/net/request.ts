/** The one HTTP request under all the clients: JSON both ways, a bearer token, and a time-out. */

import { asRecord } from '@/util/read'

interface JsonRequest {
  method: 'GET' | 'POST'
  timeoutMs: number
  /** Travels in the header only. */
  token?: string
  body?: object
  cache?: RequestCache
}

export interface JsonReply {
  status: number
  /** Empty when the body was no JSON record, as from a gateway that is switching over. */
  j: Record<string, unknown>
}

/** Resolves with every reply, whatever its status; rejects only when none comes. */
export async function requestJson(
  url: string,
  { method, timeoutMs, token, body, cache }: JsonRequest,
): Promise<JsonReply> {
  const headers = new Headers()
  if (token) headers.set('Authorization', `Bearer ${token}`)
  if (body) headers.set('Content-Type', 'application/json')

  const abort = new AbortController()
  const timer = setTimeout(() => abort.abort(), timeoutMs)
  try {
    const response = await fetch(url, { method, headers, body: JSON.stringify(body), cache, signal: abort.signal })
    return { status: response.status, j: asRecord(await response.json().catch(() => null)) }
  } finally {
    clearTimeout(timer)
  }
}
