/** Pinch, double tap, drag and wheel. They change only the picture's transform, and measure only when one begins. */

import { AT_REST, type Point, type Stage, type Zoom, zoomed } from '@/util/viewer-geometry'
import { closestTo } from '../dom'
import type { Gallery } from './gallery'

/** The picture as it was caught: by one finger, or between two that were `spread` apart. */
interface Grip {
  zoom: Zoom
  at: Point
  spread: number
}

const Z_DOUBLE_TAP = 2.5
const TAP_MS = 300
const TAP_PX = 30
const MOVE_PX = 6
/** The click that the end of a gesture causes comes within this time. */
const SWALLOW_MS = 350
/** So much of the wheel divides the scale by e. */
const WHEEL_UNIT = 300
const CONTROLS = 'button, .cosmos-saveaction'

export function watchGestures(layer: HTMLElement, img: HTMLImageElement, gallery: Gallery) {
  /** From the layer's centre, like every point here. */
  const fingers = new Map<number, Point>()
  let centre: Point = { x: 0, y: 0 }
  let stage: Stage | undefined
  let zoom = AT_REST
  let grip: Grip | undefined
  /** What the fingers that are down have turned out to be doing. */
  let gesture: 'tap' | 'swipe' | 'move' = 'tap'
  let lastTap: { at: Point; time: number } | undefined
  let swallowUntil = 0
  let byMouse = false

  layer.addEventListener('pointerdown', onDown)
  layer.addEventListener('pointermove', onMove)
  layer.addEventListener('pointerup', onLift)
  layer.addEventListener('pointercancel', onLift)
  layer.addEventListener('wheel', onWheel, { passive: false })
  // Some engines report a double tap as a double click too, which would undo it.
  layer.addEventListener('dblclick', (event) => byMouse && !closestTo(event, CONTROLS) && toggleZoom(pointOf(event)))
  return { reset, justEnded: () => performance.now() < swallowUntil }

  function reset(): void {
    gallery.cancelDrag()
    gallery.settle()
    fingers.clear()
    grip = lastTap = undefined
    apply(AT_REST)
  }

  function onDown(event: PointerEvent): void {
    if (closestTo(event, CONTROLS) || event.button !== 0) return
    byMouse = event.pointerType === 'mouse'
    // A lift that was never reported must not turn the next tap into a pinch.
    if (event.isPrimary) fingers.clear()
    gallery.cancelDrag()
    measure()
    gesture = fingers.size > 0 ? 'move' : 'tap'
    fingers.set(event.pointerId, pointOf(event))
    grip = gripNow()
  }

  function onMove(event: PointerEvent): void {
    if (!grip || !fingers.has(event.pointerId)) return
    fingers.set(event.pointerId, pointOf(event))
    const { at, spread } = gripNow()
    const [dx, dy] = [at.x - grip.at.x, at.y - grip.at.y]
    if (gesture === 'tap' && Math.abs(dx) + Math.abs(dy) > MOVE_PX) {
      gesture = zoom.s === 1 && Math.abs(dx) >= Math.abs(dy) ? 'swipe' : 'move'
      // A mouse may be let go over the close key, or outside the window.
      if (byMouse) layer.setPointerCapture(event.pointerId)
    }
    if (gesture === 'swipe') gallery.dragX(dx, event.timeStamp)
    if (gesture === 'move' && stage) apply(zoomed(grip.zoom, (grip.zoom.s * spread) / grip.spread, grip.at, at, stage))
  }

  function onLift(event: PointerEvent): void {
    if (!fingers.delete(event.pointerId)) return
    grip = fingers.size > 0 ? gripNow() : undefined
    if (grip) return
    const cancelled = event.type === 'pointercancel'
    gallery.releaseX(cancelled, event.timeStamp)
    if (gesture !== 'tap') swallowClick()
    else if (!cancelled && !byMouse) onTap(pointOf(event), event.timeStamp)
  }

  function onTap(at: Point, time: number): void {
    if (!lastTap || time - lastTap.time >= TAP_MS || distance(at, lastTap.at) >= TAP_PX) {
      lastTap = { at, time }
      return
    }
    swallowClick()
    toggleZoom(at)
  }

  function onWheel(event: WheelEvent): void {
    if (closestTo(event, CONTROLS)) return
    event.preventDefault()
    if (fingers.size > 0) return
    measure()
    zoomAt(pointOf(event), zoom.s * Math.exp(-event.deltaY / WHEEL_UNIT))
  }

  function toggleZoom(at: Point): void {
    zoomAt(at, zoom.s > 1 ? 1 : Z_DOUBLE_TAP)
  }

  function zoomAt(at: Point, scale: number): void {
    if (stage) apply(zoomed(zoom, scale, at, at, stage))
  }

  function swallowClick(): void {
    swallowUntil = performance.now() + SWALLOW_MS
    lastTap = undefined
  }

  function gripNow(): Grip {
    const [one = { x: 0, y: 0 }, other = one] = fingers.values()
    return {
      zoom,
      at: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
      spread: Math.max(1, distance(one, other)),
    }
  }

  /** A picture that has no size yet cannot be moved. */
  function measure(): void {
    gallery.settle()
    const box = layer.getBoundingClientRect()
    const picture = { width: img.offsetWidth, height: img.offsetHeight }
    centre = { x: box.left + box.width / 2, y: box.top + box.height / 2 }
    stage = picture.width > 0 && picture.height > 0 ? { picture, layer: box } : undefined
  }

  function pointOf({ clientX, clientY }: MouseEvent): Point {
    return { x: clientX - centre.x, y: clientY - centre.y }
  }

  function apply(next: Zoom): void {
    zoom = next
    const { s, x, y } = zoom
    img.style.transform = s === 1 ? '' : `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) scale(${s.toFixed(3)})`
    layer.classList.toggle('zoomed', s > 1)
  }
}

function distance(a: Point, b: Point): number {
  return Math.hypot(a.x - b.x, a.y - b.y)
}
