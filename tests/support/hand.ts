/** Fingers on a touch screen. Unlike a mouse's, their clicks never count a `detail` up. */

import type { Locator, Page } from 'playwright-core'

type Finger = [x: number, y: number]

/** Its events carry their own times, so that a slow machine never turns a double tap into two taps. */
export async function handOn(page: Page) {
  const protocol = await page.context().newCDPSession(page)
  await page.addInitScript(countNoTaps)
  await page.evaluate(countNoTaps)
  let timestamp = Date.now() / 1000
  async function touch(type: 'touchStart' | 'touchMove' | 'touchEnd', afterMs: number, fingers: Finger[]) {
    timestamp += afterMs / 1000
    const touchPoints = fingers.map(([x, y], id) => ({ x, y, id }))
    await protocol.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp })
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  return {
    down: (...fingers: Finger[]) => touch('touchStart', 60, fingers),
    move: (...fingers: Finger[]) => touch('touchMove', 200, fingers),
    lift: (afterMs = 200) => touch('touchEnd', afterMs, []),
    /** Taps where `target` is now, and once for each further pause in the same place, whatever is there by then. */
    async tap(target: Locator, ...pausesMs: number[]) {
      await target.scrollIntoViewIfNeeded()
      const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {}
      for (const pause of [1000, ...pausesMs]) {
        await touch('touchStart', pause, [[x + width / 2, y + height / 2]])
        await touch('touchEnd', 50, [])
      }
    },
  }
}

/** A mouse's double click, with what is waited for between its halves. Their times are their own here, too. */
export async function doubleClick(target: Locator, between: () => Promise<unknown>): Promise<void> {
  await target.hover()
  const protocol = await target.page().context().newCDPSession(target.page())
  const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {}
  const at = { x: x + width / 2, y: y + height / 2, button: 'left' } as const
  const timestamp = Date.now() / 1000
  for (const clickCount of [1, 2]) {
    for (const type of ['mousePressed', 'mouseReleased'] as const)
      await protocol.send('Input.dispatchMouseEvent', {
        ...at,
        type,
        clickCount,
        timestamp: timestamp + clickCount / 10,
      })
    if (clickCount === 1) await between()
  }
}

/** Runs in the page. A finger that is driven has its taps counted, a real one has not. */
function countNoTaps(): void {
  const { get } = Object.getOwnPropertyDescriptor(UIEvent.prototype, 'detail') ?? {}
  Object.defineProperty(PointerEvent.prototype, 'detail', {
    get(this: PointerEvent) {
      const taps = get?.call(this)
      return this.pointerType === 'touch' ? Math.min(1, taps) : taps
    },
  })
}
