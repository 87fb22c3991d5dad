/**
 * Media behind the service's sign-in. In a browser its cookie rides along and nothing needs doing. A shell's page has
 * another origin, so there the bytes are fetched with the token. Credentials go only to the service's own origin, and
 * the token only into a header.
 */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { inNativeShell } from '@/util/native-shell'
import { onWipe } from '@/util/wipe'
import { apiBase } from './backend'
import { harmless } from './harmless'
import type { MediaResult } from './media-fetch'

type MediaElement = HTMLImageElement | HTMLVideoElement

/** About the media of one screen of history. */
const MEMO_MAX = 48

/** Address → local source, oldest first, so that a redraw fetches nothing again. */
const memo = new Map<string, string>()

/** Shows `url`, which has passed `safeRelayUrl`, in `el`. */
export function setMediaSrc(el: MediaElement, url: string): void {
  el.dataset.srcUrl = url
  const src = memo.get(url) ?? (needsBearer(url) ? undefined : url)
  if (src === undefined) void fetchInto(el, url)
  else el.src = src
}

/** A file for a viewer. Nothing at all is sent to another origin. */
export async function fetchMediaDoc(url: string): Promise<MediaResult> {
  if (!url || !sameOriginAsApi(url)) return 'err'
  try {
    const room = await import('./media-fetch')
    return await room.fetchBlob(url, needsBearer(url))
  } catch {
    return 'err'
  }
}

/** `fetch` for media: it answers and rejects alike. */
export async function fetchMediaBytes(url: string, options?: RequestInit): Promise<Response> {
  const signed = needsBearer(url) ? await (await import('./media-fetch')).fetchWithToken(url, options) : null
  return signed ?? fetch(url, options)
}

/** No picture of one person is shown to the next, not even one that is still on its way. */
export function clearMediaSrcCache(): void {
  for (const src of memo.values()) URL.revokeObjectURL(src)
  memo.clear()
}
onWipe('media cache', clearMediaSrcCache)

export function sameOriginAsApi(url: string): boolean {
  try {
    return new URL(url, location.href).origin === new URL(apiBase(), location.href).origin
  } catch {
    return false
  }
}

export function mediaAuthFetchActive(): boolean {
  return inNativeShell()
}

function needsBearer(url: string): boolean {
  return mediaAuthFetchActive() && /^https?:\/\//i.test(url) && sameOriginAsApi(url)
}

async function fetchInto(el: MediaElement, url: string): Promise<void> {
  const samePerson = watchIdentity()
  const result = await fetchMediaDoc(url)
  if (samePerson()) await showFetched(el, url, result)
}

/** For one that `fetchMediaDoc` has brought already. */
export async function showFetched(el: MediaElement, url: string, result: MediaResult): Promise<void> {
  const samePerson = watchIdentity()
  el.dataset.srcUrl = url
  const bytes = result instanceof Blob && (await harmless(result).catch(() => undefined))
  if (!samePerson()) return
  if (bytes) el.src = remember(url, bytes)
  else if (result === 'auth') el.replaceWith(signInPlaceholder())
  // The element then fails in its own way, as it would in a browser.
  else el.src = url
}

/** Returns the source to show: when two elements fetched the same file, they share the first. */
function remember(url: string, bytes: Blob | string): string {
  const src = memo.get(url) ?? (bytes instanceof Blob ? URL.createObjectURL(bytes) : bytes)
  memo.set(url, src)
  for (const [oldestUrl, oldestSrc] of memo) {
    if (memo.size <= MEMO_MAX) break
    memo.delete(oldestUrl)
    URL.revokeObjectURL(oldestSrc)
  }
  return src
}

/** A missing credential must not look like a missing file. */
function signInPlaceholder(): HTMLElement {
  const chip = document.createElement('span')
  chip.className = 'filechip media-authwait'
  chip.textContent = `🔒 ${t('media.relogin')}`
  return chip
}
