/**
 * A temporary address has the app's origin, and none of the service's headers. Opened in a tab of its own, a page or a
 * drawing behind it would run its scripts beside the token. So foreign bytes get one only under a type that runs none.
 */

import { asText } from '@/util/read'

/** Without a plus: every "+xml" is a document. */
const PLAIN_MEDIA = /^(?:image|video|audio)\/[\w.-]+\s*(?:;[^,]*)?$/

export function isPlainMedia({ type }: Blob): boolean {
  return PLAIN_MEDIA.test(type)
}

/** What a picture or a film can show of these bytes: a blob that may get an address, or a drawing as data. */
export async function harmless(bytes: Blob): Promise<Blob | string> {
  if (bytes.type.startsWith('image/svg+xml')) return dataUrlOf(bytes)
  return isPlainMedia(bytes) ? bytes : new Blob([bytes], { type: 'application/octet-stream' })
}

/** Data has no origin. The engine's reader makes it off the page's thread. */
export function dataUrlOf(bytes: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(asText(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error('read_failed'))
    reader.readAsDataURL(bytes)
  })
}
