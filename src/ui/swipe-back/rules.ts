/** The numbers of the back gesture: where it may start, when it counts, and where each layer stands meanwhile. */

/** The band at the start edge in which a drag must begin. */
const EDGE_PX = 20
const FLING_PXMS = 0.45
/** The list travels this much of the way that the page does. */
const PARALLAX = 0.3
const SHADE_MAX = 0.32

export function fromStartEdge(x: number, width: number, rtl: boolean): boolean {
  return width > 0 && (rtl ? x >= width - EDGE_PX : x <= EDGE_PX)
}

/** Whether a release `fwd` px from the start, at `vel` px/ms, goes back. A fling counts for more than the distance. */
export function shouldCommit(fwd: number, vel: number, viewportWidth: number): boolean {
  if (vel <= -FLING_PXMS) return false
  return fwd >= (vel >= FLING_PXMS ? flingFloor(viewportWidth) : backThreshold(viewportWidth))
}

export function layerShift(fwd: number, viewportWidth: number, rtl: boolean) {
  const width = Math.max(1, viewportWidth)
  const travelled = Math.min(Math.max(fwd, 0), width)
  const remaining = 1 - travelled / width
  const sign = rtl ? -1 : 1
  return { upper: sign * travelled, lower: -sign * remaining * PARALLAX * width, shade: SHADE_MAX * remaining }
}

function backThreshold(viewportWidth: number): number {
  return Math.max(60, Math.round(viewportWidth / 4))
}

function flingFloor(viewportWidth: number): number {
  return Math.round(backThreshold(viewportWidth) / 2)
}
