/** Draws one history entry at the end of the log: work, receipts, thinking, the message itself, its time. */

import { type MessageKey, t } from '@/i18n'
import { fetchMediaBytes, setMediaSrc } from '@/net/media-src'
import { safeRelayUrl } from '@/net/relay-url'
import { appendNote, bubble, isNoticeKind, logEl, scrollBottomIfPinned, setStamp, stamp, textBubble } from '@/ui/bubble'
import { h } from '@/ui/dom'
import { quoteBlock, tagBubble, watchLateHeight } from '@/ui/hist-tools'
import { fileChip } from '@/ui/incoming-file'
import { paintQueueMark } from '@/ui/msg-fate'
import { sendWaitEl } from '@/ui/send-wait'
import { appendThinkFold } from '@/ui/think-fold'
import { attempt } from '@/util/attempt'
import { entryUrls, type HistEntry, shownText, trimmedText } from '@/util/hist-entry'
import { isRecord } from '@/util/read'
import { isMediaKind, seqOf } from '@/viewcore/chat-list'
import { markTextSendFailed } from '../voice-send'
import { deps } from './deps'

/** Only an `entering` bubble plays the entrance animation; old messages stand still. */
export function renderEntry(entry: HistEntry, entering: boolean): void {
  if (entry.work || entry.codeChecks) appendBlock(() => deps.workBlockEl(entry))
  if (entry.receipts) appendBlock(() => deps.receiptsEl(entry))
  if (!trimmedText(entry) && entryUrls(entry).length === 0) return
  appendThinkFold(entry)

  if (entry.kind === 'compact' || entry.kind === 'compact_fail') logEl.append(deps.compactMarkEl(entry))
  else if (isNoticeKind(entry.kind)) appendNote(entry)
  else renderMessage(entry, entering)
}

/** A plain message takes the cloud's number and time where it stands. Its entrance is over. */
export function restamp(entry: HistEntry, [el, time]: Element[]): void {
  if (!(el instanceof HTMLElement)) return
  tagBubble(el, entry)
  el.classList.add('ew-noenter')
  if (time && entry.ts) setStamp(time, entry.ts)
}

function renderMessage(entry: HistEntry, entering: boolean): void {
  const side = entry.r === 'me' ? 'me' : 'cc'
  const el = messageBubble(entry, side)
  tagBubble(el, entry)
  // The delivery ledger finds the line by it, also among equal sentences.
  if (entry.cmid) el.dataset.mf = entry.cmid
  if (!entering) el.classList.add('ew-noenter')
  if (side === 'me' && (entry.recalled || entry.edited)) paintQueueMark(el, entry.recalled ? 'recalled' : 'edited')
  if (entry.quote && isRecord(entry.quote)) el.prepend(quoteBlock(entry.quote))
  if (entry.ts) stamp(side, entry.ts)
}

function messageBubble(entry: HistEntry, side: string): HTMLElement {
  if (entry.kind === 'voice') return deps.addVoiceBubble(entry)
  if (isMediaKind(entry.kind)) {
    const el = bubble(side)
    el.append(attachment(entry))
    watchLateHeight(el)
    if (entry.text) el.append(h('div', { class: 'cap', dir: 'auto' }, entry.text))
    return el
  }

  const el = textBubble(side, shownText(entry))
  if (side !== 'me' || seqOf(entry)) return el
  if (entry.fail && entry.pend) markTextSendFailed(el, entry)
  else if (entry.wait) el.append(sendWaitEl())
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

function appendBlock(build: () => HTMLElement | undefined): void {
  const block = attempt('thread', build)
  if (block) logEl.append(block)
}
