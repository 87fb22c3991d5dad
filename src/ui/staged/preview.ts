/** Addresses under which the page can show a picked file before it is uploaded. */

import { isSvgSrc } from '@/util/misc'
import { mediaKindOf } from '@/util/upload-rules'

/**
 * To be revoked by whoever asked. Empty for files that are shown by their name, and for SVG: such an address has the
 * app's origin, and the picture's scripts would run there as soon as somebody opened it in a tab of its own.
 */
export function previewUrl(file: File): string {
  return mediaKindOf(file.type) === 'file' || isSvgSrc('', file.type) ? '' : URL.createObjectURL(file)
}

/** Without an address the bytes go in as data, which has no origin. */
export function showPreview(el: HTMLImageElement | HTMLVideoElement, file: File, url: string): void {
  if (url) {
    el.src = url
    return
  }
  const reader = new FileReader()
  reader.onload = () => el.setAttribute('src', String(reader.result))
  reader.readAsDataURL(file)
}
