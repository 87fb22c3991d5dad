/** An account's media files: what was uploaded, what the assistants sent, and the recordings. */

import { randomUUID } from 'node:crypto'
import type { Account, Entry } from './store'

export type MediaFolder = 'uploads' | 'relay-files' | 'voice'

export interface FileDraft {
  bytes: Buffer
  name: string
  mime: string
}

export interface StoredFile extends FileDraft {
  /** Where devices fetch it: a path on the service. */
  url: string
  /** What a device names it by when it sends it. Only the service can read anything into it. */
  path: string
}

const PLAIN_ENDING = /\.[a-z\d]{1,8}$/i

/** Nothing of the name but a plain ending goes into the address. */
export function storeFile(account: Account, folder: MediaFolder, draft: FileDraft): StoredFile {
  const id = randomUUID()
  const file = { ...draft, url: `/${folder}/${id}${PLAIN_ENDING.exec(draft.name)?.[0] ?? ''}`, path: `${folder}:${id}` }
  account.files.set(file.url, file)
  return file
}

export function uploadNamed(account: Account, path: unknown): StoredFile | undefined {
  return [...account.files.values()].find((file) => file.path === path && file.url.startsWith('/uploads/'))
}

/**
 * The store keeps paths, and recordings are sent so. A picture's address is put on the origin by which the device came,
 * or it could never confirm that it was shown.
 */
export function seenFrom(origin: string, entry: Entry): Entry {
  if (entry.kind === 'voice') return entry
  const { url, urls } = entry
  const absolute = (address: string) => (address.startsWith('/') ? origin + address : address)
  return { ...entry, ...(url && { url: absolute(url) }), ...(urls && { urls: urls.map(absolute) }) }
}
