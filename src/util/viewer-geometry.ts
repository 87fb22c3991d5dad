/** The arithmetic of the picture viewer: where a zoomed picture lies, and what a sideways drag comes to. */

export interface Point {
  x: number
  y: number
}

/** The picture's scale, and how far its centre is from the layer's. */
export interface Zoom extends Point {
  s: number
}

/** The picture at scale 1, and the layer that centres it. */
export interface Stage {
  picture: { width: number; height: number }
  layer: { width: number; height: number }
}

export interface DragSample {
  at: number
  dx: number
}

export const AT_REST: Zoom = { s: 1, x: 0, y: 0 }

const Z_MAX = 5
const FLING_PX_PER_MS = 0.45
const FLING_MIN_PX = 24
const SWITCH_MIN_PX = 56
const SWITCH_SHARE = 0.2
const SAMPLE_WINDOW_MS = 120
/** A finger that stood still for this long before it lifted flung nothing. */
const REST_MS = 80
const DAMPING_SLOPE = 0.55

/** Scales `from` so that what lay under `grip` comes to lie under `finger`. Both count from the layer's centre. */
export function zoomed(from: Zoom, scale: number, grip: Point, finger: Point, { picture, layer }: Stage): Zoom {
  const s = Math.min(Z_MAX, Math.max(1, scale || 1))
  if (s === 1) return AT_REST
  // An edge may come as far as the layer's; along a side that does not fill the layer, the picture stays centred.
  const along = (axis: 'x' | 'y', side: 'width' | 'height') => {
    const play = Math.max(0, (picture[side] * s - layer[side]) / 2)
    return Math.min(play, Math.max(-play, finger[axis] - (s / from.s) * (grip[axis] - from[axis]))) || 0
  }
  return { s, x: along('x', 'width'), y: along('y', 'height') }
}

/** Beyond the first and the last picture a drag gives less and less, and never half a screen. */
export function damped(dx: number, width: number): number {
  const half = Math.max(1, width) / 2
  return Math.sign(dx) * half * (1 - 1 / ((Math.abs(dx) * DAMPING_SLOPE) / half + 1))
}

export function addSample(samples: DragSample[], sample: DragSample): void {
  samples.push(sample)
  while (samples.length > 2 && sample.at - (samples[0]?.at ?? 0) > SAMPLE_WINDOW_MS) samples.shift()
}

/** Where a drag that ends `now` leads: 1 to the next picture, -1 to the one before, 0 back. */
export function stepOfDrag(samples: readonly DragSample[], now: number, width: number): number {
  const [first] = samples
  const last = samples.at(-1)
  if (!first || !last) return 0
  const flew = last.at > first.at && now - last.at <= REST_MS
  const onwards = flew ? (Math.sign(last.dx) * (last.dx - first.dx)) / (last.at - first.at) : 0
  const way = Math.abs(last.dx)
  const farEnough = way >= Math.max(SWITCH_MIN_PX, SWITCH_SHARE * width) && onwards > -FLING_PX_PER_MS
  const flung = way >= FLING_MIN_PX && onwards >= FLING_PX_PER_MS
  return farEnough || flung ? -Math.sign(last.dx) : 0
}
