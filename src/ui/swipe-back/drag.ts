/** What the eye sees of the back gesture: the page follows the finger, and the list slides in beneath it. */

import { h } from '../dom'
import { inNextFrame } from '../frame'
import { layerShift } from './rules'

export interface Drag {
  /** Moves the page `fwd` px towards going back, at the next frame. */
  follow(fwd: number): void
  /** Lets go: the page slides out and `onBack` runs, or without `onBack` it springs back. */
  release(onBack?: () => void): void
  /** Ends a release that is still sliding, with its outcome. */
  finish(): void
  /** Puts everything back at once; nothing goes back. */
  drop(): void
}

const TAIL_MS = 260
const TAIL_EASING = 'cubic-bezier(.25,.46,.45,.94)'
/** Ends the release when no transition end arrives. */
const TAIL_LIMIT_MS = TAIL_MS + 140
const LOWER_PANES = '#cosmos-home, #chatlist'
const TRANSPARENT = /^(transparent|rgba\(0, 0, 0, 0\))$/

/** All measuring happens here; from now on only transforms and one opacity are written. */
export function beginDrag(rtl: boolean): Drag {
  const { body } = document
  const width = innerWidth
  const upper = [...body.querySelectorAll<HTMLElement>(`:scope > :not(${LOWER_PANES})`)].filter(isInFlow)
  const lower = [...body.querySelectorAll<HTMLElement>(LOWER_PANES)]
  const seeThrough = upper.filter((pane) => TRANSPARENT.test(getComputedStyle(pane).backgroundColor))
  const shade = h('div', { id: 'sbshade' })
  const edge = h('div', { id: 'sbedge' })
  const strips = [h('div', { id: 'sbunder', class: 'on-dark' }), shade, edge]
  const following = [...upper, edge]

  let phase: 'following' | 'releasing' | 'over' = 'following'
  let fwd = 0
  let back: (() => void) | undefined

  for (const pane of upper) pane.classList.add('sb-upper')
  for (const pane of seeThrough) pane.dataset.sbbg = '1'
  body.append(...strips)
  body.dataset.swipe = '1'
  paint(0)

  const paintFinger = () => (phase === 'following' ? () => paint(fwd) : undefined)

  return {
    follow(distance) {
      fwd = distance
      inNextFrame(paintFinger)
    },
    release(onBack) {
      if (phase !== 'following') return
      phase = 'releasing'
      back = onBack
      const target = onBack ? width : 0
      if (motionReduced() || Math.abs(Math.max(fwd, 0) - target) < 0.5) finish()
      else slideTo(target)
    },
    finish,
    drop,
  }

  function paint(distance: number): void {
    const shift = layerShift(distance, width, rtl)
    for (const pane of following) pane.style.transform = `translateX(${shift.upper.toFixed(2)}px)`
    for (const pane of lower) pane.style.transform = `translateX(${shift.lower.toFixed(2)}px)`
    shade.style.opacity = shift.shade.toFixed(3)
  }

  function slideTo(target: number): void {
    body.dataset.swipe = 'end'
    for (const pane of [...following, ...lower]) pane.style.transition = `transform ${TAIL_MS}ms ${TAIL_EASING}`
    shade.style.transition = `opacity ${TAIL_MS}ms ${TAIL_EASING}`
    // The one forced layout: the slide must start from where the finger left the page.
    edge.getBoundingClientRect()
    paint(target)
    edge.addEventListener('transitionend', finish)
    setTimeout(finish, TAIL_LIMIT_MS)
  }

  function finish(): void {
    if (phase === 'over') return
    drop()
    back?.()
  }

  function drop(): void {
    if (phase === 'over') return
    phase = 'over'
    for (const pane of [...upper, ...lower]) {
      pane.style.transform = pane.style.transition = ''
      pane.classList.remove('sb-upper')
      delete pane.dataset.sbbg
    }
    for (const strip of strips) strip.remove()
    delete body.dataset.swipe
  }
}

/** Fixed things, such as a toast, stay where they are. */
function isInFlow(el: HTMLElement): boolean {
  const { position, visibility } = getComputedStyle(el)
  return position !== 'fixed' && position !== 'absolute' && visibility !== 'hidden' && el.getClientRects().length > 0
}

function motionReduced(): boolean {
  return document.body.classList.contains('reduce-motion') || matchMedia('(prefers-reduced-motion: reduce)').matches
}
