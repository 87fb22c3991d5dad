/** Pictures, films and files in the log. Their addresses are put onto our own service first, whatever a frame named. */

import { type MessageKey, t } from '@/i18n'
import { connEpoch } from '@/net/conn-epoch'
import { fetchMediaBytes, setMediaSrc } from '@/net/media-src'
import { safeRelayUrl } from '@/net/relay-url'
import { noteRendered } from '@/net/rendered-urls'
import { mayFail } from '@/util/attempt'
import { extOf, namesCode, trueMime } from '@/util/file-ending'
import { fileTypeIcon } from '@/util/file-icon'
import { entryUrls, type HistEntry } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { isSvgSrc } from '@/util/misc'
import { onWipe } from '@/util/wipe'
import { bubble, pinInNextFrame } from './bubble'
import { type Child, h } from './dom'

type Described = Pick<HistEntry, 'kind' | 'url' | 'name' | 'mime'>

/** With these "photo\u202Egnp.exe" would read as a picture's name. */
const DIRECTION_OVERRIDES = /[\u202a-\u202e\u2066-\u2069]/g

let atHand: { url: string; el?: HTMLElement } | undefined
/** Films that failed, the lines of pictures that nothing answered for, and the connection that stood then. */
const unanswered = new Map<HTMLElement, { entry: HistEntry; epoch: number }>()
/** The latest drawings by their address: whether they can be shown without holding up the app. */
export const drawable = new Map<string, boolean>()

onWipe('what the log has drawn', () => {
  unanswered.clear()
  drawable.clear()
})

export function mediaBubble(entry: HistEntry): HTMLElement {
  const el = bubble(entry.r === 'me' ? 'me' : 'cc')
  el.append(attachment(entry))
  if (entry.text) el.append(h('div', { class: 'cap', dir: 'auto' }, entry.text))
  return el
}

/** While `draw` runs, the entry with this address is shown by `el`, which has its bytes already. */
export function withMediaAtHand(url: string, el: HTMLElement | undefined, draw: () => void): void {
  atHand = { url, el }
  draw()
  atHand = undefined
}

/** The line carries. What failed on an earlier one has another chance. */
export function fetchPicturesAgain(): void {
  for (const [line, { entry, epoch }] of unanswered) {
    if (epoch === connEpoch) continue
    unanswered.delete(line)
    if (line.isConnected) line.replaceWith(attachment(entry))
  }
}

/** A picture or a film, still without its source. */
export function mediaElement({ kind, url, name, mime }: Described): HTMLImageElement | HTMLVideoElement {
  if (kind === 'video') {
    const player = { class: 'media', controls: true, playsinline: true, 'aria-label': name || t('hist.q_video') }
    return h('video', { ...player, onloadedmetadata: () => pinInNextFrame(false) })
  }
  return h('img', {
    class: isSvgSrc(url, mime) ? 'media isvg' : 'media',
    alt: name || t('hist.q_image'),
    role: 'button',
    tabindex: 0,
    draggable: 'false',
    decoding: 'async',
    onload(loaded: Event) {
      // By then it has its own height, in place of a usual photo's.
      pinInNextFrame(false)
      standOut(loaded, name || url, mime)
    },
  })
}

/** For a picture that has loaded: in the dark, too, its lines are seen. A photo has no lines, and is large to look at. */
export function standOut({ target }: Event, name: string | undefined, mime = ''): void {
  if (target instanceof HTMLImageElement && !/jpe?g|hei[cf]/i.test(`${mime} ${extOf(name)}`))
    void mayFail('ground', async () => (await import('./ground')).giveGround(target))
}

/** All of the picture or film, also where a small copy shows. Inside a shell it is empty until the bytes are here. */
export function fullSrcOf(media: HTMLImageElement | HTMLVideoElement): string {
  return media.dataset.full || media.src
}

/** The sign of its kind, a blank, and the name. */
export function fileLabel(name: string, mime = ''): Child[] {
  return [`${fileTypeIcon(name, mime)} `, h('bdi', null, plainName(name))]
}

function attachment(entry: HistEntry): HTMLElement {
  const url = safeRelayUrl(entry.url || entryUrls(entry)[0])
  const isCode = entry.kind === 'video' && namesCode(entry.name)
  if (entry.kind === 'file' || isCode || !url || drawable.get(url) === false) return fileChip(entry, url)
  if (atHand?.el && atHand.url === entry.url) return withItsBytes(atHand.el, entry, url)
  const media = mediaElement({ ...entry, url })
  // What the assistant has only just sent keeps its link: it may be of a kind that this engine cannot show.
  const justCame = entry.r !== 'me' && entry.seq === undefined
  media.addEventListener('error', () => {
    const lostItsLine = media instanceof HTMLVideoElement && media.error?.code === MediaError.MEDIA_ERR_NETWORK
    if (lostItsLine) unanswered.set(media, { entry, epoch: connEpoch })
    else if (justCame) media.replaceWith(fileChip(entry, url))
    else void deadMediaLine(media, entry, url)
  })
  markComing(media)
  nameUnseen(media, entry, url)
  const isNewDrawing = media instanceof HTMLImageElement && media.matches('.isvg') && !drawable.has(url)
  if (isNewDrawing) void fetchDrawing(media, entry, url)
  else setMediaSrc(media, url)
  return media
}

/** One that this engine cannot show has gone by its name from the start, or is about to. */
function withItsBytes(el: HTMLElement, entry: HistEntry, url: string): HTMLElement {
  if (!el.matches('.media') || (el instanceof HTMLVideoElement && el.error)) return fileChip(entry, url)
  el.addEventListener('error', () => el.replaceWith(fileChip(entry, url)))
  nameUnseen(el, entry, url)
  el.dataset.srcUrl = url
  return el
}

/** Of many a phone's films, an engine plays the sound alone. Their name stands below, from where they can be had. */
function nameUnseen(film: HTMLElement, entry: HistEntry, url: string): void {
  if (!(film instanceof HTMLVideoElement)) return
  const look = () => film.videoWidth === 0 && film.after(fileChip(entry, url))
  if (film.readyState > 0) queueMicrotask(look)
  else film.addEventListener('loadedmetadata', look, { once: true })
}

async function fetchDrawing(img: HTMLImageElement, entry: HistEntry, url: string): Promise<void> {
  const samePerson = watchIdentity()
  const room = await mayFail('drawing', () => import('./incoming-file/drawing'))
  if (!samePerson()) return
  if (room) await room.showDrawing(img, entry, url)
  else img.dispatchEvent(new Event('error'))
}

/** Until its size is known, it shows that it is on its way; in the log it has its room, too. */
export function markComing(media: HTMLElement): void {
  media.ariaBusy = 'true'
  for (const type of ['load', 'loadedmetadata', 'error']) {
    media.addEventListener(type, () => media.removeAttribute('aria-busy'), { once: true })
  }
}

/** An address that was refused leaves the name without a link. */
export function fileChip({ name = '', ...entry }: Described, url: string): HTMLElement {
  const mime = trueMime(name, entry.mime)
  // Unlike a picture, a name is complete as it stands.
  noteRendered(url)
  const link = { href: url || undefined, download: plainName(name) || 'file', target: '_blank' }
  return h('a', { class: 'filechip', 'data-mime': mime, ...link }, ...fileLabel(name || t('file.default'), mime))
}

/**
 * A picture that did not load becomes its name and the reason. What was not answered is never told as gone, and what
 * is there after all keeps its link.
 */
async function deadMediaLine(img: HTMLElement, entry: HistEntry, url: string): Promise<void> {
  const reason = h('span', null, t('media.unreachable'))
  const tell = (key: MessageKey) => reason.replaceChildren(t(key))
  const named = h('bdi', null, plainName(entry.name || t('file.default')))
  const line = h('div', { class: 'filechip dead' }, '📄 ', named, ' · ', reason)
  img.replaceWith(line)
  unanswered.set(line, { entry, epoch: connEpoch })
  const status = (await fetchMediaBytes(url, { method: 'HEAD', credentials: 'include' }).catch(() => undefined))?.status
  if (status && status < 500) unanswered.delete(line)
  if (status === 200) line.replaceWith(fileChip(entry, url))
  if (status === 404 || status === 410) tell('media.gone')
  if (status === 401 || status === 403) tell('media.relogin')
}

function plainName(name: string): string {
  return name.replace(DIRECTION_OVERRIDES, '')
}
