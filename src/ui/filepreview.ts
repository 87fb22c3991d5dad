/**
 * Opens the log's pictures and file chips inside the app, and gives the chips of pages their Run key. The viewers
 * themselves come at first use.
 */

import './filepreview.css'
import { t } from '@/i18n'
import { closestTo, h, isEnter } from './dom'
import { type FileItem, fileItemOf, isRunnable, liveChipsIn } from './file-item'
import { withRoom } from './lazy'
import { shouldAutoOpen } from './run-split'

export function initFilePreview(log: HTMLElement): void {
  log.addEventListener('keydown', (key) => {
    const picture = closestTo(key, 'img.media')
    if (!picture || !(isEnter(key) || key.key === ' ')) return
    key.preventDefault()
    picture.click()
  })

  addRunButtons(log)
  // Whoever draws a chip need not know of the button.
  new MutationObserver((changes) => {
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (node instanceof Element) addRunButtons(node)
    }
  }).observe(log, { childList: true, subtree: true })

  document.addEventListener('ew:file-arrived', ({ detail: { el } }) => {
    if (log.contains(el) && shouldAutoOpen(isRunnable(el))) run(el)
  })
}

/** `tapped` is a picture, a chip or a Run key. */
export function openTapped(tapped: HTMLElement): void {
  const chip = tapped.matches('.filerun') ? tapped.previousElementSibling : tapped
  if (tapped instanceof HTMLImageElement && tapped.src) withRoom(import('./viewer'), (room) => room.openViewer(tapped))
  if (!(chip instanceof HTMLAnchorElement) || chip.matches('.dead')) return
  const item = fileItemOf(chip)
  if (chip !== tapped) run(chip)
  else if (item.kind === 'image' && item.url) {
    withRoom(import('./viewer'), (room) => room.openViewer(item, () => openDocument(item)))
  } else openDocument(item)
}

/** Of a picture, which the viewer could not show, it says why. */
function openDocument(item: FileItem): void {
  withRoom(import('./filepreview/host'), (room) => room.openDocument(item))
}

function run(chip: HTMLAnchorElement): void {
  withRoom(import('./filepreview/host'), (room) => room.openRunChip(chip))
}

function addRunButtons(root: Element): void {
  for (const chip of liveChipsIn(root).filter(isRunnable)) {
    if (chip.nextElementSibling?.matches('.filerun')) continue
    chip.after(h('button', { type: 'button', class: 'filerun', 'data-i18n': 'htmlrun.run' }, t('htmlrun.run')))
  }
}
