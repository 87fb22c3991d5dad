/** A random name of this device, tied to no account: for crash reports, and for its place in a staged release. */

import { local } from './storage'

/** Empty where none can be made or kept. A weak one is never made up. */
export function deviceUuid(): string {
  const known = local.get('ew_ota_devid')
  if (known) return known
  const fresh = crypto.randomUUID?.() ?? uuidFromBytes()
  return fresh && local.set('ew_ota_devid', fresh) ? fresh : ''
}

/** Outside a secure context there is no `randomUUID`. */
function uuidFromBytes(): string {
  const bytes = crypto.getRandomValues?.(new Uint8Array(16))
  if (!bytes) return ''
  const marked = bytes.map((byte, at) => (at === 6 ? (byte & 0x0f) | 0x40 : at === 8 ? (byte & 0x3f) | 0x80 : byte))
  const digits = Array.from(marked, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return digits.replace(/(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
