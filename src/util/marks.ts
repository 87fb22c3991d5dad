/** Short texts that stand for something: random ones that tell things apart, and hashes that keep no content. */

declare const crypto: { getRandomValues(bytes: Uint8Array): Uint8Array }

const FNV_BASIS = 2166136261
const FNV_PRIME = 16777619

/** 32 hexadecimal digits. This source of randomness exists on insecure pages too. */
export function randomHex(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** 32-bit FNV-1a over the text's code units, in base 36. */
export function hashOf(text: string, basis = FNV_BASIS, prime = FNV_PRIME): string {
  let hash = basis
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), prime)
  return (hash >>> 0).toString(36)
}
