/** What subscribing and unsubscribing share, so that one person's late step never undoes the next person's. */

import { local } from '@/net/storage'
import { asRecord, asText } from '@/util/read'

interface Ledger {
  /** Rises at every identity boundary; an attempt that finds it changed undoes itself. */
  generation: number
  /** The latest unsubscribing. Every attempt waits for it. */
  cleanup: Promise<unknown>
  /** Settles when every attempt so far has. Every unsubscribing waits for it. */
  attempts: Promise<unknown>
}

/** Stands once the person has answered the question. */
export const ASKED_KEY = 'push.asked.v1'
/** Which key the subscription was made with, for browsers that do not tell. */
const PUSH_SUBKEY_MEMO = 'ew_push_subkey'

export const ledger: Ledger = { generation: 0, cleanup: Promise.resolve(), attempts: Promise.resolve() }

export function rememberSubKey(endpoint: string, vapid: string): void {
  if (endpoint) local.setJson(PUSH_SUBKEY_MEMO, { endpoint, vapid })
}

export function forgetSubKey(): void {
  local.remove(PUSH_SUBKEY_MEMO)
}

export function memoSaysCurrent(endpoint: string, vapid: string): boolean {
  return endpoint !== '' && endpoint === pushMemoEndpoint() && memo().vapid === vapid
}

export function pushMemoEndpoint(): string {
  return asText(memo().endpoint)
}

function memo(): Record<string, unknown> {
  return asRecord(local.getJson(PUSH_SUBKEY_MEMO))
}
