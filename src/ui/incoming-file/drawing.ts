/** A drawing from outside: the log shows it once it is known not to hold up the app, and else its name. */

import { fetchMediaDoc, showFetched } from '@/net/media-src'
import type { HistEntry } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { trimSet } from '@/util/misc'
import { canDraw } from '../drawing'
import { drawable, fileChip } from '../incoming-file'

const DRAWABLE_MAX = 200

export async function showDrawing(img: HTMLImageElement, entry: HistEntry, url: string, again = false): Promise<void> {
  const samePerson = watchIdentity()
  const bytes = await fetchMediaDoc(url)
  const shows = bytes instanceof Blob && (await canDraw(bytes, again))
  if (!samePerson()) return
  if (!(bytes instanceof Blob)) return void img.dispatchEvent(new Event('error'))
  if (shows !== undefined) drawable.set(url, shows)
  trimSet(drawable, DRAWABLE_MAX)
  if (shows) await showFetched(img, url, bytes)
  else img.replaceWith(shows === false ? fileChip(entry, url) : nameUntilTapped())

  /** Unlike other names, it answers its tap itself. */
  function nameUntilTapped(): HTMLElement {
    const chip = fileChip(entry, url)
    chip.role = 'button'
    chip.onclick = (tap) => {
      tap.preventDefault()
      chip.replaceWith(img)
      void showDrawing(img, entry, url, true)
    }
    return chip
  }
}
