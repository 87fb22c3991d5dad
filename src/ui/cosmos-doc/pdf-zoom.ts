/** The size of a PDF's pages: their own where there is room, else the list's width; from there on, what two fingers say. */

import { after } from '@/util/wait'
import type { Sheet } from './pdf-sheet'

interface Point {
  x: number
  y: number
}

const PX_PER_POINT = 96 / 72
/** So many times its own size is a page at most, however small it had to be to fit. */
const LARGEST = 4
/** So much of the wheel multiplies the scale by e. A touchpad reports a pinch as a wheel with Ctrl. */
const WHEEL_UNIT = 100
/** The pages are drawn anew once the fingers rest. */
const REST_MS = 200

export function watchZoom(list: HTMLElement, sheets: Sheet[], signal: AbortSignal, redraw: () => void): void {
  let zoom = 1
  let zoomMax = 1
  let grip: (Point & { spread: number }) | undefined
  let callOff = () => {}

  fit()
  window.addEventListener('resize', () => zoomBy(1, corner()), { signal })
  list.addEventListener('wheel', onWheel, { signal, passive: false })
  list.addEventListener('touchmove', onPinch, { signal, passive: false })
  for (const type of ['touchstart', 'touchend', 'touchcancel']) {
    list.addEventListener(type, letGo, { signal, passive: true })
  }
  signal.addEventListener('abort', () => callOff())

  function onWheel(event: WheelEvent): void {
    if (!event.ctrlKey) return
    event.preventDefault()
    zoomBy(Math.exp(-event.deltaY / WHEEL_UNIT), { x: event.clientX, y: event.clientY })
  }

  function onPinch(event: TouchEvent): void {
    const [one, other] = event.touches
    if (!one || !other) return
    event.preventDefault()
    const now = {
      x: (one.clientX + other.clientX) / 2,
      y: (one.clientY + other.clientY) / 2,
      spread: Math.max(1, Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)),
    }
    if (grip) zoomBy(now.spread / grip.spread, grip, now)
    grip = now
  }

  function letGo(): void {
    grip = undefined
  }

  /** What was at `from` is at `to` afterwards. */
  function zoomBy(factor: number, from: Point, to = from): void {
    const el = (sheets.find(({ el }) => el.getBoundingClientRect().bottom > from.y) ?? sheets.at(-1))?.el
    const before = el?.getBoundingClientRect()
    zoom = Math.min(zoomMax, Math.max(1, zoom * factor))
    fit()
    const now = el?.getBoundingClientRect()
    if (!before || !now) return
    const left = now.left + ((from.x - before.left) / before.width) * now.width - to.x
    const top = now.top + ((from.y - before.top) / before.height) * now.height - to.y
    list.scrollBy({ left, top, behavior: 'instant' })
    callOff()
    callOff = after(REST_MS, redraw)
  }

  function fit(): void {
    const room = list.clientWidth
    zoomMax = LARGEST
    for (const sheet of sheets) {
      const { width, height } = sheet.page.getViewport({ scale: 1 })
      const fitting = Math.min(PX_PER_POINT, room / width)
      zoomMax = Math.max(zoomMax, (LARGEST * PX_PER_POINT) / fitting)
      sheet.scale = Math.min(LARGEST * PX_PER_POINT, fitting * zoom)
      // A picture that is half a pixel off its place would blur every letter.
      const whole = (length: number) => `${Math.round(length * sheet.scale * devicePixelRatio) / devicePixelRatio}px`
      sheet.el.style.width = whole(width)
      sheet.el.style.height = whole(height)
      sheet.el.style.setProperty('--total-scale-factor', `${sheet.scale * sheet.page.userUnit}`)
    }
  }

  function corner(): Point {
    const { left, top } = list.getBoundingClientRect()
    return { x: left, y: top }
  }
}
