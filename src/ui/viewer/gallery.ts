/** Sideways from picture to picture. The neighbours wait, decoded, a screen to either side, and all three move as one. */

import { addSample, type DragSample, damped, stepOfDrag } from '@/util/viewer-geometry'
import { after } from '@/util/wait'
import { h, setAttr } from '../dom'
import { markComing } from '../incoming-file'

export interface Slide {
  src(): string
  look(): string
  alt: string
  thumbnail?: HTMLImageElement
}

export type Gallery = ReturnType<typeof createGallery>

const GAP_PX = 16
const SNAP_MS = 240
/** For a transition that never reports its end, and a picture that never decodes. */
const SNAP_LIMIT_MS = SNAP_MS + 80
const DECODE_LIMIT_MS = 400

/** A switch changes the source of `main`, never the element: zoom and saving work on that one. */
export function createGallery(layer: HTMLElement, main: HTMLImageElement, slides: Slide[], opened: number) {
  const counter = h('div', { class: 'vcount', 'aria-live': 'polite', dir: 'ltr' })
  const spokenName = h('div', { class: 'sr-only', 'aria-live': 'polite' })
  const slots = [-1, 1].map((side) => {
    const img = h('img', { alt: '', draggable: 'false' })
    return { side, img, el: h('div', { class: `vslot ${side < 0 ? 'vprev' : 'vnext'}`, 'aria-hidden': 'true' }, img) }
  })
  let at = opened
  let width = 0
  /** Empty unless a drag is under way. */
  let samples: DragSample[] = []
  /** Ends the running snap, or the wait for the new picture, at once. */
  let hurry: (() => void) | undefined

  if (slides.length > 1) layer.append(...slots.map(({ el }) => el), counter, spokenName)
  showMain()
  rest()
  return { dragX, releaseX, cancelDrag, settle, turn }

  function dragX(dx: number, now: number): void {
    if (slides.length < 2) return
    if (samples.length === 0) prepare()
    addSample(samples, { at: now, dx })
    place(slides[at - Math.sign(dx)] ? dx : damped(dx, width))
  }

  function releaseX(cancelled: boolean, now: number): void {
    if (samples.length === 0) return
    const step = cancelled ? 0 : stepOfDrag(samples, now, width)
    samples = []
    snap(slides[at + step] ? step : 0)
  }

  function cancelDrag(): void {
    if (samples.length > 0) place(0)
    samples = []
  }

  function turn(step: number): void {
    prepare()
    if (slides[at + step]) snap(step)
  }

  /** What was going to happen happens now, so that a gesture always starts from a picture at rest. */
  function settle(): void {
    while (hurry) hurry()
  }

  function prepare(): void {
    settle()
    width = layer.clientWidth
    fillSlots()
  }

  function snap(step: number): void {
    layer.classList.add('snapping')
    // The transition needs to have seen where it starts.
    void getComputedStyle(main).transform
    place(-step * (width + GAP_PX))
    const arrived = once(SNAP_LIMIT_MS, () => {
      main.removeEventListener('transitionend', arrived)
      layer.classList.remove('snapping')
      if (step) switchBy(step)
    })
    main.addEventListener('transitionend', arrived)
  }

  /** The neighbour covers the middle until the main picture has decoded the same source: no frame shows black. */
  function switchBy(step: number): void {
    at += step
    showMain()
    main.style.transform = ''
    main.style.visibility = 'hidden'
    const uncover = once(DECODE_LIMIT_MS, rest)
    main.decode().then(uncover, uncover)
  }

  function rest(): void {
    main.style.visibility = ''
    place(0)
    fillSlots()
  }

  /** Gives the operation that runs `step`, which happens once: when called, when hurried, or after `limitMs`. */
  function once(limitMs: number, step: () => void): () => void {
    const callOff = after(limitMs, run)
    hurry = run
    return run

    function run(): void {
      if (hurry !== run) return
      hurry = undefined
      callOff()
      step()
    }
  }

  function place(offset: number): void {
    const transform = offset ? `translateX(${offset.toFixed(2)}px)` : ''
    for (const { style } of [main, ...slots.map(({ el }) => el)]) style.transform = transform
  }

  function showMain(): void {
    const slide = slides[at]
    fill(main, slide)
    main.alt = spokenName.textContent = slide?.alt ?? ''
    counter.textContent = `${at + 1} / ${slides.length}`
    if (!slide?.src() || !main.complete) markComing(main)
    if (slide?.src()) return
    slide?.thumbnail?.addEventListener('load', () => slide === slides[at] && fill(main, slide), { once: true })
  }

  function fillSlots(): void {
    for (const { side, img, el } of slots) {
      fill(img, slides[at + side])
      el.hidden = !img.hasAttribute('src')
    }
  }
}

function fill(img: HTMLImageElement, slide: Slide | undefined): void {
  img.className = slide?.look() ?? ''
  setAttr(img, 'src', slide?.src() || null)
}
