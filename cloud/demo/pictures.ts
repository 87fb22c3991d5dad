/** The demo's pictures, computed pixel by pixel: hills at dusk, and a fractal that rewards zooming in. */

import { crc32, deflateSync } from 'node:zlib'

type Colour = readonly [red: number, green: number, blue: number]

const WIDTH = 1500
const HEIGHT = 1000
/**
 * Every PNG file starts with these eight bytes.
 */
const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** Eight bits each of red, green and blue, packed in the only way there is. */
const FORMAT = Buffer.from([8, 2, 0, 0, 0])

const NIGHT: Colour = [14, 18, 44]
const PLUM: Colour = [112, 62, 118]
const GLOW: Colour = [255, 170, 108]
const SUN: Colour = [255, 241, 205]
const SEA: Colour = [47, 211, 142]
const RIDGES = 6
const ESCAPE_STEPS = 90

/**
 * Builds the file in memory: raw rows, compressed as one `IDAT` chunk between `IHDR` and `IEND`.
 * `paint` runs once for each pixel, 1.5 million times for a picture here, so whatever depends on x
 * alone is better worked out beforehand.
 */
export function pngOf(width: number, height: number, paint: (x: number, y: number) => Colour): Buffer {
  // Each row begins with a zero, which says that it is not filtered.
  const stride = 1 + width * 3
  const rows = Buffer.alloc(stride * height)
  for (let y = 0; y < height; y++) {
    // Storing in a byte drops the fraction and would wrap a value above 255. `mix` keeps each
    // channel between its two colours, so nothing wraps here.
    for (let x = 0; x < width; x++) rows.set(paint(x, y), y * stride + 1 + x * 3)
  }
  const head = Buffer.concat([word(width), word(height), FORMAT])
  return Buffer.concat([SIGNATURE, chunk('IHDR', head), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.of())])
}

export function hillsAtDusk(): Buffer {
  // One height for each column of each ridge, reckoned once and not again for all 1000 rows.
  const crests = Array.from({ length: RIDGES }, (_, ridge) => Array.from({ length: WIDTH }, (_, x) => crest(ridge, x)))
  return pngOf(WIDTH, HEIGHT, (x, y) => {
    const toSun = Math.hypot(x - 0.66 * WIDTH, y - 0.4 * HEIGHT)
    const sky = mix(mix(NIGHT, PLUM, y / 280), GLOW, (y - 160) / 380)
    // `mix` clamps the share, so pixels up to 63 from the centre are pure `SUN`, those beyond 64
    // get none, and the pixel between gives a soft rim.
    let colour = mix(mix(sky, GLOW, 0.7 * Math.exp(-toSun / 190)), SUN, 64 - toSun)
    // Ridges are painted from the back to the front; each covers what lies below its own crest, so
    // the order matters.
    crests.forEach((line, ridge) => {
      const depth = y - (line[x] ?? 0)
      if (depth <= 0) return
      const rock = mix(mix(PLUM, GLOW, 0.3), NIGHT, (ridge + 0.6) / (RIDGES - 0.4))
      // `depth` itself is the share: a pixel 0.4 below the crest is 40% rock, which smooths the
      // edge, and from 1 on it is solid.
      colour = mix(colour, mix(rock, GLOW, Math.min(0.2, depth / 700) * (1 - ridge / (RIDGES - 1))), depth)
    })
    return colour
  })
}

export function juliaSet(): Buffer {
  return pngOf(WIDTH, HEIGHT, (x, y) => {
    let [re, im, steps] = [(x - WIDTH / 2) / 460, (y - HEIGHT / 2) / 460, 0]
    for (; steps < ESCAPE_STEPS && re * re + im * im < 64; steps++) {
      // `im` still needs the old `re`, so the new one waits in `next`.
      const next = re * re - im * im - 0.79
      im = 2 * re * im + 0.17
      re = next
    }
    // The logarithms turn whole steps into a smooth count, without bands of colour. An escaped
    // point has a square of at least 64, so the inner logarithm is at least 6 and the outer one is
    // defined. Points that never escape get 1, which ends as `SUN`.
    const late = steps < ESCAPE_STEPS ? (steps - Math.log2(Math.log2(re * re + im * im))) / ESCAPE_STEPS : 1
    return mix(mix(NIGHT, SEA, late * 2.6), SUN, (late - 0.35) * 1.8)
  })
}

/** Waves on waves, each smaller and quicker than the last. */
function crest(ridge: number, x: number): number {
  const waves = [1, 2.3, 5.1, 11.7, 27.1].map(
    (pace) => Math.sin((x / 210) * pace + ridge * (2.4 + pace)) / pace ** 1.15,
  )
  // Rows count downwards: ridge 0 lies around row 480 and ridge 5 around row 890, with waves
  // almost twice as high.
  return HEIGHT * (0.48 + 0.082 * ridge) + (26 + 5 * ridge) * waves.reduce((sum, wave) => sum + wave)
}

function mix(from: Colour, to: Colour, share: number): Colour {
  const part = Math.min(1, Math.max(0, share))
  const channel = (at: 0 | 1 | 2) => from[at] + (to[at] - from[at]) * part
  return [channel(0), channel(1), channel(2)]
}

/**
 * The length counts the data alone, while the checksum covers the name as well.
 */
function chunk(name: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(name), data])
  return Buffer.concat([word(data.length), named, word(crc32(named))])
}

function word(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
