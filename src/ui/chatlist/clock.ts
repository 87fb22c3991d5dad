/** The list's one timer. It runs only while a running clock can be seen, and changes nothing but those texts. */

import { serverNow } from '@/util/server-clock'
import { runText } from '../agent-row-state'

const TICK_MS = 1000

/** Returns the operation to call after a drawing. */
export function watchClocks(list: HTMLElement): () => void {
  let clocks: HTMLElement[] = []
  let laidOut = false
  let timer = 0

  // A hidden list has no size, and the observer says so before the frame is painted, with no layout forced.
  new ResizeObserver(([size]) => {
    laidOut = Boolean(size?.contentRect.width)
    syncTick()
  }).observe(list)
  document.addEventListener('visibilitychange', syncTick)

  return () => {
    clocks = [...list.querySelectorAll<HTMLElement>('[data-since]')]
    syncTick()
  }

  function syncTick(): void {
    const wanted = clocks.length > 0 && laidOut && !document.hidden
    if (wanted === (timer !== 0)) return
    clearInterval(timer)
    timer = wanted ? window.setInterval(tick, TICK_MS) : 0
    if (wanted) tick()
  }

  function tick(): void {
    const now = serverNow()
    for (const clock of clocks) {
      const text = runText(Number(clock.dataset.since), now)
      const words = clock.firstChild
      // A browser's translator puts elements in the place of the text.
      if (words instanceof Text) words.data = text
      else clock.textContent = text
    }
  }
}
