/** A picture learns its height only when it has loaded. That must not push down what is being read below it. */

import { logEl, scrollState } from '../bubble'

const heights = new WeakMap<Element, number>()
let watch: ResizeObserver | undefined

/** One that `isShown` already has its height, which the next frame notes without a layout of its own. */
export function watchLateHeight(bubble: HTMLElement, isShown: boolean): void {
  watch ??= new ResizeObserver(keepPlace)
  watch.observe(bubble)
  if (isShown) return
  // Measured once the redraw is over, for all its pictures in one layout.
  queueMicrotask(() => heights.set(bubble, bubble.getBoundingClientRect().height))
}

function keepPlace(resized: ResizeObserverEntry[]): void {
  const boxes = resized.map(({ target }) => ({ target, box: target.getBoundingClientRect() }))
  const edge = logEl.getBoundingClientRect().top
  let pushed = 0
  for (const { target, box } of boxes.sort((a, b) => a.box.top - b.box.top)) {
    if (!target.isConnected) watch?.unobserve(target)
    if (target.getClientRects().length === 0) continue
    const growth = box.height - (heights.get(target) ?? box.height)
    heights.set(target, box.height)
    if (box.top - pushed < edge) pushed += growth
  }
  if (scrollState().up && Math.abs(pushed) >= 1) logEl.scrollTop += pushed
}
