/** How the page shows a picked file before it is uploaded. */

import { dataUrlOf, isPlainMedia } from '@/net/harmless'
import { mayFail } from '@/util/attempt'
import { mediaKindOf } from '@/util/upload-rules'
import { canDraw } from '../drawing'

/** Painting a camera's photo stalls the page for a moment and takes 50 MB, each time. Above this a small copy shows. */
const SHOWN_WHOLE_MAX_BYTES = 1_000_000

const NOTHING = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
const BROKEN = 'data:,'

const thumbnails = new WeakMap<File, Promise<Blob | null>>()
/** One photo at a time is unpacked. */
let lastThumbnail: Promise<Blob | null> = Promise.resolve(null)

/** To be revoked by whoever asked. Empty for files that are shown by their name, and for drawings, which show as data. */
export function previewUrl(file: File): string {
  return mediaKindOf(file.type) !== 'file' && isPlainMedia(file) ? URL.createObjectURL(file) : ''
}

export function showPreview(el: HTMLImageElement | HTMLVideoElement, file: File, url: string): void {
  const isLargeStill = el instanceof HTMLImageElement && file.size > SHOWN_WHOLE_MAX_BYTES && file.type !== 'image/gif'
  if (url && !isLargeStill) {
    el.src = url
    return
  }
  // Engines show a picture without an address as a broken one.
  el.src = NOTHING
  el.ariaBusy = 'true'
  if (url) el.dataset.full = url
  void (url ? thumbnailOf(file) : drawingOf(file)).then((shown) => {
    el.ariaBusy = null
    if (shown instanceof Blob) showOnce(el, shown)
    else el.src = shown ?? url
  })
}

/** A picture that has loaded needs its address no longer. */
function showOnce(el: HTMLImageElement | HTMLVideoElement, bytes: Blob): void {
  const url = URL.createObjectURL(bytes)
  for (const end of ['load', 'error']) el.addEventListener(end, () => URL.revokeObjectURL(url))
  el.src = url
}

/** As data; one that holds up the app is none, and goes by its name. */
async function drawingOf(file: File): Promise<string | null> {
  return (await mayFail('preview', async () => ((await canDraw(file)) ? dataUrlOf(file) : null))) ?? BROKEN
}

function thumbnailOf(file: File): Promise<Blob | null> {
  const known = thumbnails.get(file)
  if (known !== undefined) return known
  const made = lastThumbnail.then(() => shrink(file)).catch(() => null)
  thumbnails.set(file, made)
  lastThumbnail = made.then(() => null)
  return made
}

/** A worker for each: its end frees the unpacked photo at once. */
function shrink(file: File): Promise<Blob | null> {
  const worker = new Worker(new URL('./thumbnail-worker.ts', import.meta.url), { type: 'module' })
  return new Promise<Blob | null>((resolve) => {
    worker.onmessage = ({ data }) => resolve(data)
    worker.onerror = () => resolve(null)
    worker.postMessage(file)
  }).finally(() => worker.terminate())
}
