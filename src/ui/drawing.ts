/**
 * A few lines can draw so much that the app stands still, and no count foresees it all. So a drawing from outside is
 * first painted where nobody sees it, with its mark in storage meanwhile. One that stops the app leaves its mark there.
 */

import { dataUrlOf } from '@/net/harmless'
import { local } from '@/net/storage'
import { mayFail } from '@/util/attempt'
import { hashOf } from '@/util/marks'
import { asList } from '@/util/read'

const MARKS_KEY = 'ew_drawings'
/** Charts with 50,000 points stay below it. */
const PARTS_MAX = 120_000
/** What moves is painted anew in every frame, so each of its parts counts for many. */
const MOVES = /<(?:\w+:)?(?:animate|set\b)|animation/
const MOVING_FACTOR = 40
/** About as large as a phone shows it: filters are worked out point by point. */
const TRIAL_PX = 1000
/** One that ends after so long has stopped the app, too. */
const STOPPED_MS = 10_000

/**
 * Undefined for one that stopped the app before: it is tried `again` when somebody asks for it. All tabs try one at a
 * time, so that none is blamed for another, nor while another tab tries it.
 */
export function canDraw(drawing: Blob, again = false): Promise<boolean | undefined> {
  const trial = () => mayFail('drawing', () => tryOut(drawing, again))
  // Not for a tab that stands still.
  const signal = AbortSignal.timeout(STOPPED_MS)
  return navigator.locks?.request('uvra-drawing', { signal }, trial).catch(trial) ?? trial()
}

async function tryOut(drawing: Blob, again: boolean): Promise<boolean | undefined> {
  const [source, src] = await Promise.all([drawing.text(), dataUrlOf(drawing)])
  const mark = hashOf(source)
  const marks = () => asList(local.getJson(MARKS_KEY))
  const others = () => marks().filter((each) => each !== mark)
  if (!again && marks().includes(mark)) return undefined

  const startedAt = performance.now()
  local.setJson(MARKS_KEY, [...others(), mark])
  // Only a page that still moves hears of its end.
  addEventListener('pagehide', release)
  const isShort = partsOf(source) * (MOVES.test(source) ? MOVING_FACTOR : 1) <= PARTS_MAX
  if (isShort) await mayFail('drawing', () => paint(src))
  release()
  return isShort

  function release(): void {
    removeEventListener('pagehide', release)
    if (performance.now() - startedAt < STOPPED_MS) local.setJson(MARKS_KEY, others())
  }
}

/** Ends when every point is there. Frames would not tell: they go on while the engine is still painting. */
async function paint(src: string): Promise<void> {
  const img = new Image()
  await new Promise((end) => {
    img.onload = img.onerror = end
    img.src = src
  })
  const pen = new OffscreenCanvas(TRIAL_PX, TRIAL_PX).getContext('2d')
  pen?.drawImage(img, 0, 0, TRIAL_PX, TRIAL_PX)
  pen?.getImageData(0, 0, 1, 1)
}

/** What shows another part ten times, which shows a third ten times, is drawn a hundredfold. */
function partsOf(source: string): number {
  const drawing = new DOMParser().parseFromString(source, 'image/svg+xml')
  const counted = new Map<Element, number>()
  return count(drawing.documentElement)

  function count(part: Element): number {
    const known = counted.get(part)
    if (known !== undefined) return known
    // No engine follows a ring.
    counted.set(part, 0)
    const address = part.localName === 'use' && (part.getAttribute('href') ?? part.getAttribute('xlink:href'))
    const used = address && drawing.getElementById(address.slice(1))
    const sum = [...part.children, ...(used ? [used] : [])].reduce((sum, each) => sum + count(each), 1)
    counted.set(part, sum)
    return sum
  }
}
