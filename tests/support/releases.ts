/** Releases as a browser meets them: real builds, real workers, and the time that passes meanwhile. */

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Request } from 'playwright-core'
import { sleep, within } from '@/util/wait'
import { buildInto } from './build-app'
import { type Device, expect } from './journey'

/** After this long, a page that has not started counts as dead, and one that has as healthy. */
export const WATCHDOG_MS = 15_000
const HANDOVER_MS = 8000
const ANSWER_MS = 8000
const LOOK_MS = 20

/** The releases v2 and v3, for `beforeAll`; the build under test is v1. */
export async function buildReleases() {
  const home = await mkdtemp(join(tmpdir(), 'uvra-releases-'))
  await Promise.all(['v2', 'v3'].map((version) => buildInto(join(home, version), { UVRA_RELEASE: version })))
  const built = (name: string) => join(home, name, 'dist')
  return { built, remove: () => rm(home, { recursive: true, force: true }) }
}

/** Has the browser look for a new worker, as it does by itself now and then, and waits until that one serves. */
export async function workerChanges({ page, context }: Device): Promise<void> {
  const serves = page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready
    // The first may only join a look of the browser's own, begun before the release or without a line.
    await registration.update().catch(() => {})
    await registration.update()
    const worker = registration.installing ?? registration.waiting ?? registration.active
    while (worker && worker.state !== 'activated' && worker.state !== 'redundant') {
      await new Promise((changed) => worker.addEventListener('statechange', changed, { once: true }))
    }
    return true
  })
  // An installed worker takes over only once the old one has stopped, which the browser may put off for minutes.
  while (!(await within(HANDOVER_MS, serves, false))) {
    if (!(await page.evaluate(async () => (await navigator.serviceWorker.ready).waiting !== null))) continue
    const devtools = await context.newCDPSession(page)
    await devtools.send('ServiceWorker.enable')
    await devtools.send('ServiceWorker.stopAllWorkers')
    await devtools.detach()
  }
}

export const running = ({ page }: Device) => page.evaluate(() => window.ewAppVer).catch(() => 'reloading')
export const cacheNames = ({ page }: Device) => page.evaluate(async () => (await caches.keys()).sort())

export function stored({ page }: Device, name: string): Promise<string[]> {
  return page.evaluate(
    async (name) => (await (await caches.open(name)).keys()).map(({ url }) => new URL(url).pathname),
    name,
  )
}

/**
 * Lets the page's time pass until `state` holds. What it waits for, a request or a cache, takes real time, and no
 * time-out of the page may overtake an answer that is on its way. For one that never comes it stops only once.
 */
export async function untilLater({ page }: Device, state: () => Promise<boolean>): Promise<void> {
  const underWay = new Set<Request>()
  const begun = (request: Request) => underWay.add(request)
  const ended = (request: Request) => underWay.delete(request)
  page.on('request', begun).on('requestfinished', ended).on('requestfailed', ended)

  async function answers(): Promise<boolean> {
    await page.waitForLoadState()
    while (underWay.size > 0) await sleep(LOOK_MS)
    return true
  }
  async function later(): Promise<boolean> {
    if (await state().catch(() => false)) return true
    if (!(await within(ANSWER_MS, answers(), false).catch(() => false))) underWay.clear()
    await page.clock.fastForward(WATCHDOG_MS).catch(() => {})
    return false
  }
  await expect.poll(later).toBe(true)
  page.off('request', begun).off('requestfinished', ended).off('requestfailed', ended)
}

export async function offered(device: Device): Promise<void> {
  const check = () => device.page.evaluate(() => window.otaCheck?.(false))
  await expect.poll(check).toBe('ready')
  await untilLater(device, () => device.page.locator('#otabar').isVisible())
}
