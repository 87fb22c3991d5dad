/** A file as the viewers know it: read from its chip, and handed to the system by the same. */

import { type FileOpenKind, fileOpenKind, runnableHtml } from '@/util/file-open-kind'

export interface FileItem {
  el: HTMLAnchorElement
  /** Empty when the address was refused. */
  url: string
  name: string
  mime: string
  kind: FileOpenKind
}

/** What only looks like a chip is no link, and opens nothing. */
const CHIP = 'a.filechip'

export function fileItemOf(el: HTMLAnchorElement): FileItem {
  const name = el.textContent.replace(/^\S+\s*/, '').trim()
  const mime = el.dataset.mime ?? ''
  return { el, url: el.getAttribute('href') ?? '', name, mime, kind: fileOpenKind(name, mime) }
}

export function isRunnable(chip: HTMLAnchorElement): boolean {
  const { name, mime } = fileItemOf(chip)
  return runnableHtml(name, mime)
}

/** In the order of the screen, `root` itself included. */
export function liveChipsIn(root: Element): HTMLAnchorElement[] {
  const candidates = [root, ...root.querySelectorAll(CHIP)]
  return candidates.filter((el): el is HTMLAnchorElement => el.matches(`${CHIP}:not(.dead)`))
}

/** A copy of the chip stands outside the log, where nothing stops it from doing what a link does. */
export function openWithSystem({ el }: FileItem): void {
  document.importNode(el, false).click()
}
