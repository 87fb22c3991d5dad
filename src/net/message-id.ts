/** One id for the whole life of an input, through every retry. */

import { randomChars } from '@/util/misc'

export function newClientMessageId(): string {
  // Pages that are not served securely have no UUIDs.
  return `c_${crypto.randomUUID?.() ?? `${Date.now().toString(36)}_${randomChars(8)}`}`
}
