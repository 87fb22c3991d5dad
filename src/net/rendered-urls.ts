/** The addresses of the pictures and videos that really loaded on this page. */

import { attempt } from '@/util/attempt'
import { onWipe } from '@/util/wipe'

const rendered = new Set<string>()
const listeners = new Set<(url: string) => void>()

export function renderedUrls(): ReadonlySet<string> {
  return rendered
}

export function onRendered(listener: (url: string) => void): void {
  listeners.add(listener)
}

/** True when the address is new. */
export function noteRendered(url: string): boolean {
  if (!url || rendered.has(url)) return false
  rendered.add(url)
  for (const listener of listeners) attempt('rendered', () => listener(url))
  return true
}

function forgetRenderedUrls(): void {
  rendered.clear()
}
onWipe('media cache', forgetRenderedUrls)

/** Calling it again changes nothing. */
export function installRenderedWatch(): void {
  // Neither event bubbles, and some videos only ever report their first frame.
  document.addEventListener('load', onLoad, true)
  document.addEventListener('loadeddata', onLoad, true)
}

function onLoad({ target }: Event): void {
  if (!(target instanceof HTMLImageElement || target instanceof HTMLVideoElement)) return
  // Inside the shells the source is an object URL; the lasting address stands beside it.
  noteRendered(target.dataset.srcUrl || (target.getAttribute('src') ?? ''))
}
