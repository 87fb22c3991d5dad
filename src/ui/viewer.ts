/** One picture over the whole app: to zoom, to drag, and to swipe to the log's other pictures. */

import './viewer.css'
import { t } from '@/i18n'
import { setMediaSrc } from '@/net/media-src'
import { isSvgSrc } from '@/util/misc'
import { inNativeShell } from '@/util/native-shell'
import { onWipe } from '@/util/wipe'
import { holdDialog } from './dialog'
import { h } from './dom'
import { icon } from './icon'
import { fullSrcOf } from './incoming-file'
import { withRoom } from './lazy'
import { createGallery, type Slide } from './viewer/gallery'
import { watchGestures } from './viewer/gestures'

/** The classes of a drawing and its ground. */
const LOOKS = ['isvg', 'paper', 'slate']

let close: (() => void) | undefined

onWipe('viewers', closeViewer)

/**
 * A picture of the log opens with all the others behind it; a bare address opens alone. `onFailure` follows when that
 * did not come or cannot be drawn, and the viewer has closed again.
 */
export function openViewer(picture: HTMLImageElement | { url: string; name: string }, onFailure?: () => void): void {
  closeViewer()
  const img = h('img', { id: 'viewerImg', draggable: 'false' })
  const closeKey = h('button', { id: 'viewerClose', class: 'x iconbtn', 'aria-label': t('common.close') }, icon('x'))
  const layer = h(
    'div',
    { id: 'viewer', class: 'on on-dark', role: 'dialog', 'aria-labelledby': img.id, 'aria-label': t('hist.q_image') },
    closeKey,
    img,
  )
  document.body.append(layer)

  const ended = new AbortController()
  const { signal } = ended
  const { slides, at } = slidesAround(picture)
  const gallery = createGallery(layer, img, slides, at)
  const gestures = watchGestures(layer, img, gallery)
  const letGo = holdDialog(layer, closeViewer)

  closeKey.addEventListener('click', closeViewer)
  layer.addEventListener('click', ({ target }) => target === layer && !gestures.justEnded() && closeViewer())
  layer.addEventListener('keydown', ({ key }) => {
    const step = Number(key === 'ArrowRight') - Number(key === 'ArrowLeft')
    if (step) gestures.reset()
    if (step) gallery.turn(step)
  })
  // A device that was turned starts again at 1×.
  window.addEventListener('resize', gestures.reset, { signal })
  if (onFailure) slides[at]?.thumbnail?.addEventListener('error', fail, { signal })
  if (inNativeShell())
    withRoom(
      import('./viewer-save'),
      (room) => room.initViewerSave(layer, img),
      () => layer.isConnected,
    )

  close = () => {
    ended.abort()
    gallery.settle()
    layer.remove()
    letGo()
  }

  function fail(): void {
    closeViewer()
    onFailure?.()
  }
}

export function closeViewer(): void {
  close?.()
  close = undefined
}

/** In the order of the screen, and as they stand now: what arrives later joins at the next opening. */
function slidesAround(picture: Parameters<typeof openViewer>[0]): { slides: Slide[]; at: number } {
  if (!(picture instanceof HTMLImageElement)) {
    // Inside a shell the address alone gives nothing: the bytes come with the token.
    const standIn = h('img', { class: isSvgSrc(picture.url) && 'isvg', alt: picture.name })
    setMediaSrc(standIn, picture.url)
    return slidesAround(standIn)
  }
  const thumbnails = [...(picture.closest('#log')?.querySelectorAll<HTMLImageElement>('img.media') ?? [picture])]
  const slides = thumbnails.map((thumbnail) => ({
    src: () => fullSrcOf(thumbnail),
    look: () => LOOKS.filter((look) => thumbnail.classList.contains(look)).join(' '),
    alt: thumbnail.alt,
    thumbnail,
  }))
  return { slides, at: thumbnails.indexOf(picture) }
}
