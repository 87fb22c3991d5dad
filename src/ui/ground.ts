/**
 * A drawing without a ground of its own is made for paper, and its black lines would be lost in the dark. The few that
 * are drawn in light colours need a dark one.
 */

import { sleep } from '@/util/wait'

/** The sides of the copy in which a picture's ink is looked at. */
const COPY_PX = 64
/** Rounded corners are no missing ground. */
const CLEAR_MIN = 0.05
/** Of the ink at the edges. */
const LIGHT_MIN = 0.1
/** Of the light ink. */
const DARK_MAX = 0.1
/** Unpacking a larger one would be felt. Most generated pictures are no larger. */
const LOOKED_AT_MAX_PX = 1536 * 1024
/** Where it is as long as a phone's screen: there are many screenshots, and none lacks a ground. */
const LONG_MAX_PX = 500_000
const LONG_RATIO = 1.77
/** Unpacking one picture takes a slow phone up to a quarter of a second. Between two of them, a finger is heard. */
const PAUSE_MS = 20

let lastLook: Promise<'paper' | 'slate' | undefined> = Promise.resolve(undefined)

export async function giveGround(img: HTMLImageElement): Promise<void> {
  const { naturalWidth: width, naturalHeight: height } = img
  // What holds the place of a picture that is still being made smaller.
  if (width === 1) return
  const isLong = Math.max(width / height, height / width) >= LONG_RATIO
  const isLarge = !img.classList.contains('isvg') && width * height > (isLong ? LONG_MAX_PX : LOOKED_AT_MAX_PX)
  if (!isLarge) lastLook = lastLook.then(() => sleep(PAUSE_MS)).then(() => groundFor(img))
  const ground = isLarge ? 'paper' : await lastLook
  if (ground) img.classList.add(ground)
}

/** Undefined for a picture that needs none, and for one that does not let itself be looked at. */
function groundFor(img: HTMLImageElement): 'paper' | 'slate' | undefined {
  const canvas = new OffscreenCanvas(COPY_PX, COPY_PX)
  const pen = canvas.getContext('2d', { willReadFrequently: true })
  if (!pen) return undefined
  let [clear, edges, light, dark] = [0, 0, 0, 0]
  try {
    pen.drawImage(img, 0, 0, COPY_PX, COPY_PX)
    const { data } = pen.getImageData(0, 0, COPY_PX, COPY_PX)
    for (let at = 0; at < data.length; at += 4) {
      const [red = 0, green = 0, blue = 0, alpha = 0] = data.subarray(at, at + 4)
      const brightness = 0.2126 * red + 0.7152 * green + 0.0722 * blue
      if (alpha < 250) {
        clear++
        edges += alpha
        // Within its frame, a light area stands out on anything.
        if (brightness > 200) light += alpha
      }
      if (brightness < 90) dark += alpha
    }
  } catch {
    return undefined
  }
  if (clear < CLEAR_MIN * COPY_PX ** 2) return undefined
  // Light areas with dark words are no light drawing.
  return light > LIGHT_MIN * edges && dark < DARK_MAX * light ? 'slate' : 'paper'
}
