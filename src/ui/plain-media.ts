/** A picture, film or file in the log. */

import { type MessageKey, t } from '@/i18n'
import { fetchMediaBytes, setMediaSrc } from '@/net/media-src'
import { safeRelayUrl } from '@/net/relay-url'
import { entryUrls, type HistEntry } from '@/util/hist-entry'
import { bubble, scrollBottomIfPinned } from './bubble'
import { h } from './dom'
import { watchLateHeight } from './hist-tools'
import { fileChip } from './incoming-file'

export function mediaBubble(entry: HistEntry): HTMLElement {
  const el = bubble(entry.r === 'me' ? 'me' : 'cc')
  el.append(attachment(entry))
  watchLateHeight(el)
  if (entry.text) el.append(h('div', { class: 'cap', dir: 'auto' }, entry.text))
  return el
}

function attachment(entry: HistEntry): HTMLElement {
  const url = safeRelayUrl(entry.url || entryUrls(entry)[0] || '')
  if (entry.kind === 'file' || !url) return fileChip({ ...entry, url })
  const media = entry.kind === 'image' ? picture(entry, url) : film(entry)
  setMediaSrc(media, url)
  return media
}

function picture(entry: HistEntry, url: string): HTMLImageElement {
  const isSvg = entry.mime?.includes('svg') || /\.svg($|[?#])/i.test(url)
  const img = h('img', {
    class: isSvg ? 'media isvg' : 'media',
    alt: entry.name || t('hist.q_image'),
    draggable: 'false',
    onload: scrollBottomIfPinned,
    onerror: () => void deadMediaLine(img, url, entry),
  })
  return img
}

function film({ name }: HistEntry): HTMLVideoElement {
  const label = name || t('hist.q_video')
  return h('video', {
    class: 'media',
    controls: true,
    playsinline: true,
    'aria-label': label,
    onloadedmetadata: scrollBottomIfPinned,
  })
}

/** A picture that did not load becomes its name and the reason. What was not answered is never told as gone. */
async function deadMediaLine(img: HTMLElement, url: string, { name }: HistEntry): Promise<void> {
  const words = (reason: MessageKey) => `📄 ${name || t('file.default')} · ${t(reason)}`
  const chip = h('div', { class: 'filechip dead' }, words('media.unreachable'))
  img.replaceWith(chip)
  const status = (await fetchMediaBytes(url, { method: 'HEAD', credentials: 'include' }).catch(() => undefined))?.status
  if (status === 404 || status === 410) chip.textContent = words('media.gone')
  if (status === 401 || status === 403) chip.textContent = words('media.relogin')
}
