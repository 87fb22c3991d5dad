/** The star field's life: it turns while it is seen, stands still for reduced motion, and gives way to a picture. */

import { h } from '@/ui/dom'
import { messageOf } from '@/util/read'
import type { Three } from '@/vendor/three'
import { createSky, type Sky } from './sky'

declare global {
  interface Window {
    __uvraCosmosSurfaceDebug?: { renderer: string; revision: string; running: boolean; reason?: string }
  }
}

export function showStars(three: Three): void {
  const canvas = h('canvas', { id: 'cosmos-surface', 'aria-hidden': 'true' })
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  /** Gone for good once drawing has failed. */
  let sky: Sky | undefined
  let pendingFrame = 0

  document.body.prepend(canvas)
  document.body.classList.add('cosmos-surface')
  canvas.addEventListener('webglcontextlost', onContextLost, { once: true })
  try {
    sky = createSky(three, canvas)
    sky.resize()
    wake()
  } catch (error) {
    fallBack(messageOf(error))
  }

  addEventListener('resize', onResize)
  addEventListener('pagehide', stop)
  document.addEventListener('visibilitychange', wake)
  reducedMotion.addEventListener('change', wake)

  function wake(): void {
    if (document.hidden) stop()
    if (!sky || document.hidden) return
    sky.draw(performance.now())
    if (!reducedMotion.matches) pendingFrame ||= requestAnimationFrame(onFrame)
  }

  function onFrame(time: number): void {
    pendingFrame = 0
    if (sky && !document.hidden) {
      sky.draw(time)
      if (!reducedMotion.matches) pendingFrame = requestAnimationFrame(onFrame)
    }
    publish('webgl')
  }

  /** A new size empties the canvas, and a still field has no next frame to fill it. */
  function onResize(): void {
    sky?.resize()
    wake()
  }

  function stop(): void {
    cancelAnimationFrame(pendingFrame)
    pendingFrame = 0
  }

  function onContextLost(event: Event): void {
    event.preventDefault()
    fallBack('context lost')
  }

  function fallBack(reason: string): void {
    sky = undefined
    stop()
    canvas.classList.add('cosmos-surface-fallback')
    // A canvas whose context was lost may go on painting over its background; one that never had any does not.
    canvas.replaceWith(canvas.cloneNode())
    publish('fallback', reason)
  }

  function publish(renderer: 'webgl' | 'fallback', reason?: string): void {
    const { dataset } = document.body
    if (dataset.cosmosSurfaceRenderer !== renderer) dataset.cosmosSurfaceRenderer = renderer
    window.__uvraCosmosSurfaceDebug = { renderer, revision: three.REVISION, running: pendingFrame !== 0, reason }
  }
}
