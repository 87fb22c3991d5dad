/**
 * The bubble of files on their way. It has no entry yet, so it resides in the log. Once they are sent, its pictures
 * move into their entries' bubbles: nobody downloads what they have just uploaded.
 */

import { t } from '@/i18n'
import { mediaKindOf } from '@/util/upload-rules'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { bubble } from '../bubble'
import { h, setAttr } from '../dom'
import { fileLabel, mediaElement, withMediaAtHand } from '../incoming-file'
import { leave, reside } from '../log-patch'
import { previewUrl, showPreview } from './preview'

export interface AttachBubbleView {
  b: HTMLElement
  grid: HTMLElement
  prog: HTMLElement
  setPct(fraction: number): void
  /** Takes the files at these positions out; with the last of them the bubble goes. */
  dropPreviews(positions: readonly number[]): void
  remove(): void
}

interface Preview {
  el: HTMLElement
  url: string
  view: AttachBubbleView
}

/** In a bubble that is still on its way. */
const waiting = new Map<File, Preview>()
/** In the bubble of an entry, for as long as that stands in the log. */
const handedOver = new Set<Pick<Preview, 'el' | 'url'>>()

onWipe('attachments', () => {
  for (const { view } of waiting.values()) view.remove()
  for (const { url } of handedOver) URL.revokeObjectURL(url)
  handedOver.clear()
})

export function drawAttachBubble(
  files: readonly File[],
  caption: string,
  thread: ThreadId,
  onCallOff: () => void,
): AttachBubbleView {
  const b = bubble('me')
  const grid = h('div', { class: files.length > 1 ? 'msgattach grid' : 'msgattach' })
  const fill = h('i')
  const range = { role: 'progressbar', 'aria-label': t('attach.uploading'), 'aria-valuemin': 0, 'aria-valuemax': 100 }
  const bar = h('div', { class: 'bench-bar', ...range }, fill)
  const words = { 'data-i18n': 'common.cancel', onclick: onCallOff }
  const key = h('button', { type: 'button', class: 'mf-act', ...words }, t('common.cancel'))
  const prog = h('div', { class: 'upbar' }, bar, key)

  function setPct(fraction: number): void {
    const percent = String(Math.min(100, Math.max(0, Math.round(fraction * 100))))
    fill.style.width = `${percent}%`
    setAttr(bar, 'aria-valuenow', percent)
    setAttr(b, 'data-up-pct', percent)
  }

  function dropPreviews(positions: readonly number[]): void {
    for (const file of positions.flatMap((at) => files[at] ?? [])) {
      // A file that was put back into the tray may be under way in a newer bubble.
      if (waiting.get(file)?.view === view) URL.revokeObjectURL(takeOut(file)?.url ?? '')
    }
  }

  const view: AttachBubbleView = { b, grid, prog, setPct, dropPreviews, remove: () => dropPreviews([...files.keys()]) }
  for (const file of files) {
    const url = previewUrl(file)
    waiting.set(file, { el: grid.appendChild(previewOf(file, url)), url, view })
  }
  setPct(0)
  b.append(grid, ...(caption ? [h('div', { class: 'cap', dir: 'auto' }, caption)] : []), prog)
  reside(b, 'here', thread)
  return view
}

/** The file has been sent; `addEntry` draws its entry, with the picture that is already here. */
export function handOver({ picked, url }: { picked?: File; url: string }, addEntry: () => void): void {
  const preview = picked && takeOut(picked)
  if (preview) handedOver.add({ el: preview.el, url: preview.url })
  withMediaAtHand(url, preview?.el, addEntry)
  releaseDeparted()
}

export function releaseDeparted(): void {
  for (const preview of handedOver) {
    if (preview.el.isConnected) continue
    URL.revokeObjectURL(preview.url)
    handedOver.delete(preview)
  }
}

function takeOut(file: File): Preview | undefined {
  const preview = waiting.get(file)
  waiting.delete(file)
  preview?.el.remove()
  if (preview && !preview.view.grid.firstChild) leave(preview.view.b)
  return preview
}

function previewOf(file: File, url: string): HTMLElement {
  const { name, type: mime } = file
  const kind = mediaKindOf(mime)
  const chip = h('span', { class: 'filechip', 'data-mime': mime }, ...fileLabel(name || 'file', mime))
  if (kind === 'file') return chip
  const el = mediaElement({ kind, name, mime })
  if (kind === 'image') el.addEventListener('error', () => showInstead(file, chip), { once: true })
  showPreview(el, file, url)
  return el
}

/** A picture that this browser cannot read goes by its name. */
function showInstead(file: File, chip: HTMLElement): void {
  const preview = waiting.get(file)
  preview?.el.replaceWith(chip)
  if (preview) preview.el = chip
}
