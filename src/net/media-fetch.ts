/** The requests behind `media-src`, which has already made sure that the address is the service's own. */

import { backendToken, ensureBackendToken } from './backend'

/** "auth": the user has to sign in again. "err": any other failure. */
export type MediaResult = Blob | 'auth' | 'err'

const REFUSED = 401

/** Rejects when the request fails. */
export async function fetchBlob(url: string, withToken: boolean): Promise<MediaResult> {
  const response = await (withToken ? fetchWithToken(url) : fetch(url, { credentials: 'include' }))
  if (!response || response.status === REFUSED) return 'auth'
  return response.ok ? response.blob() : 'err'
}

/** Asks once more after a refusal, since the token may have been renewed meanwhile. Null when there is no token. */
export async function fetchWithToken(url: string, options?: RequestInit): Promise<Response | null> {
  const first = await fetchOnce(url, options)
  return first?.status === REFUSED ? ((await fetchOnce(url, options)) ?? first) : first
}

async function fetchOnce(url: string, options?: RequestInit): Promise<Response | null> {
  await ensureBackendToken()
  if (!backendToken()) return null
  const headers = new Headers(options?.headers)
  headers.set('Authorization', `Bearer ${backendToken()}`)
  return fetch(url, { ...options, headers })
}
