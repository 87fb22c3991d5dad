/**
 * The `test` of the journeys: a service of its own for each, and browsers that are signed in to it. Every journey
 * ends with the same check: the app sent no field outside the contract, threw nothing, and reported no crash,
 * nor a failure in a guarded step.
 */

import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { test as base, expect, inject } from 'vitest'
import { type Cloud, createCloud } from '../../cloud/server'
import { findChromium, findLeanChromium } from '../../tools/chromium.js'
import { type Device, type DeviceOptions, openDevice } from './device'
import { lagging } from './lag'

export type { Cloud, Device }
export { expect }

interface Fixtures {
  browser: Browser
  /** Whether the journey gets a browser of its own with all that the lean one lacks, which is notifications. */
  wholeBrowser: boolean
  /** Whether the service speaks https and wss. */
  tls: boolean
  cloud: Cloud
  /** Opens one more device. A signed-in one at the app's own page is connected when it is handed over. */
  device: (options?: DeviceOptions) => Promise<Device>
  phone: Device
  desktop: Device
  /** Page errors and crash reports that this journey brings about on purpose: push a pattern for each. */
  expectedErrors: RegExp[]
}

const LAG_MS = Number(process.env.LAG)
const PICTURES = 'test-results/journeys'
/** Every window would draw an address bar in a process of its own. The second line is from the list that this replaces. */
const LEAN_BROWSER =
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,' +
  'AimEnabled,AvoidUnnecessaryBeforeUnloadCheckSync,DestroyProfileOnBrowserClose,HttpsUpgrades,LensOverlay,MediaRouter,NetworkTimeServiceQuerying,OptimizationHints,PaintHolding,PreconnectToSearch'

/** For all files that a worker runs. What they do stays in contexts of their own. */
let sharedBrowser: Promise<Browser> | undefined

export const test = base.extend<Fixtures>({
  browser: [
    async ({}, use) => {
      // A `test` that extends this one asks for itself.
      sharedBrowser ??= launch(findLeanChromium())
      const browser = await sharedBrowser
      await use(browser)
      await browser.close()
    },
    { scope: 'worker' },
  ],

  wholeBrowser: false,

  tls: false,

  async cloud({ tls }, use) {
    const cloud = await createCloud({ appDir: join(inject('buildDir'), 'dist'), tls })
    if (LAG_MS > 0 && !tls) cloud.url = await lagging(cloud.url, LAG_MS)
    await use(cloud)
    cloud.close()
  },

  expectedErrors: ({}, use) => use([]),

  async device({ browser: shared, wholeBrowser, cloud, expectedErrors, task }, use) {
    const browser = wholeBrowser ? await launch(findChromium()) : shared
    const devices: Device[] = []
    const pageErrors: string[] = []
    let opened = 0

    await use(async (options = {}) => {
      const { size = 'phone', path = '/', account } = options
      const device = await openDevice(browser, cloud, `${size}-${++opened}`, options)
      devices.push(device)
      device.context.on('weberror', (thrown) => pageErrors.push(thrown.error().stack || thrown.error().message))
      // Heard on the console, because a report needs a line and may come after the journey's end.
      await device.context.addInitScript(echoGuardedFailures)
      device.context.on('console', (line) => line.text().startsWith('Guarded: ') && pageErrors.push(line.text()))
      const watchForCrash = (page: Page) => page.on('crash', () => pageErrors.push('The tab crashed'))
      watchForCrash(device.page)
      device.context.on('page', watchForCrash)
      if (path !== null) await device.visit(path)
      if (path === '/' && account !== null) await device.connected()
      return device
    })

    const crashes = cloud.journal.of('crash').map(({ report }) => `Crash report: ${report.reason}`)
    const trouble = [
      ...cloud.journal.of('extra').map(({ type, fields }) => `Outside the contract: ${fields.join(', ')} in "${type}"`),
      ...cloud.journal.of('mixed').map(({ how }) => `Voice messages mixed on the line: ${how}`),
      ...[...pageErrors, ...crashes].filter((error) => !expectedErrors.some((pattern) => pattern.test(error))),
    ]
    if (task.result?.state === 'fail' || trouble.length > 0) await takePictures(devices, task.name)
    await Promise.all(devices.map(({ context }) => context.close()))
    if (wholeBrowser) await browser.close()
    expect(trouble).toEqual([])
  },

  phone: async ({ device }, use) => use(await device({ size: 'phone' })),
  desktop: async ({ device }, use) => use(await device({ size: 'desktop' })),
})

/** Runs in the page, and stands in for the list in which the crash reporter notes what it accepted. */
function echoGuardedFailures(): void {
  const accepted: CrashDetails[] = []
  accepted.push = (report) => {
    if (report?.kind === 'guarded') console.debug(`Guarded: ${report.message}`)
    return Array.prototype.push.call(accepted, report)
  }
  window.__clientErrs = accepted
}

function launch(program: string | undefined): Promise<Browser> {
  return chromium.launch({ executablePath: program, args: [LEAN_BROWSER] })
}

export const textOf = ({ page }: Device, selector: string) => expect.poll(() => page.textContent(selector))

/** For a page's own routes, which also stop what the browser has a copy of. */
export function hold() {
  let end = () => {}
  const over = new Promise<void>((resolve) => {
    end = resolve
  })
  return { over, end }
}

/** A first visit, up to the moment in which the worker has everything and serves the page. */
export async function installed(opening: Device | Promise<Device>): Promise<Device> {
  const device = await opening
  await device.page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated')
  return device
}

/** From here on the page's time passes only when the journey says so. */
export async function stopClock({ page }: Device): Promise<void> {
  await page.locator('html[data-blocks]').waitFor()
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 15_000)
}

/** As when memory runs out: the page hears nothing of it. */
export async function crash({ page, context }: Pick<Device, 'page' | 'context'>): Promise<void> {
  const devTools = await context.newCDPSession(page)
  const crashed = page.waitForEvent('crash')
  devTools.send('Page.crash').catch(() => {})
  await crashed
}

/** Records what changes in the body from now on; the head gets its links while rooms are fetched ahead. */
export async function watchPage({ page }: Device) {
  await page.evaluate(() => document.fonts.ready)
  const changes = await page.evaluateHandle(() => {
    const seen: string[] = []
    new MutationObserver((records) => {
      // The renderer's rehearsal comes and goes when the page is idle, whatever the dashboards do.
      const isRehearsal = ({ addedNodes, removedNodes }: MutationRecord) =>
        [...addedNodes, ...removedNodes].some((node) => node instanceof Element && node.matches('.sr-only.md'))
      for (const { type, target, attributeName } of records.filter((record) => !isRehearsal(record)))
        seen.push(attributeName ? `${target.nodeName} ${attributeName}` : type)
    }).observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })
    return seen
  })
  return () => changes.jsonValue()
}

/** For the standalone pages: drawn without a graphics card, their stars cost more than all the rest of a journey. */
export function withoutStars(cloud: Cloud): void {
  cloud.faults.http('/vendor/three.js', { status: 404 })
}

async function takePictures(devices: Device[], journey: string): Promise<void> {
  for (const { name, context } of devices) {
    for (const [tab, page] of context.pages().entries()) {
      const path = join(PICTURES, `${journey.replace(/\W+/g, '-').slice(0, 80)}.${name}.${tab + 1}.png`)
      // A frozen page gives no picture, and that must not hide why the journey failed.
      await page.screenshot({ path, timeout: 2000 }).catch(() => {})
    }
  }
}
