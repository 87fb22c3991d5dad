/** The server key of a push subscription: as the dashboard announces it, and as the browser keeps it. */

import { decodeBase64Url } from './token-identity'

interface Subscription {
  options?: { applicationServerKey: ArrayBuffer | null }
}

export function urlB64ToUint8(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(decodeBase64Url(text), (char) => char.charCodeAt(0))
}

/** Some browsers do not tell which key a subscription was made with. */
export function canReadServerKey(subscription: Subscription): boolean {
  return serverKeyOf(subscription).length > 0
}

export function sameServerKey(subscription: Subscription, key: Uint8Array): boolean {
  const own = serverKeyOf(subscription)
  return own.length === key.length && own.every((byte, at) => byte === key[at])
}

function serverKeyOf(subscription: Subscription): Uint8Array {
  return new Uint8Array(subscription.options?.applicationServerKey ?? new ArrayBuffer(0))
}
