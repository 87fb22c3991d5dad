/** The start of somebody who is signed in and has a conversation, at the first visit and at a later one. */

import assert from 'node:assert/strict'
import { gzipSync } from 'node:zlib'
import { ASSISTANT } from '../../cloud/store'
import { type Figure, figure } from '../figure'
import { messages } from '../messages'
import type { Stage } from '../stage'

const FAST_LINE = { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 }
const SLOW_LINE = { offline: false, latency: 150, downloadThroughput: 1_600_000 / 8, uploadThroughput: 750_000 / 8 }
const EARLIER_MESSAGES = 30
const LINE = 'Are you there?'
/** The app starts with the call button. The figures tap its keyboard key themselves, as soon as it answers. */
const OWN_KEY = { input: 'voice' } as const

declare global {
  var usableAt: Promise<number>
  var appRunsAt: Promise<number>
}

export const script = scriptIn('en-US', 'English')
/** Russian has the largest pack. */
export const scriptRu = scriptIn('ru', 'Russian')
export const fast = startOn('fast line')
export const slow = startOn('slow line', SLOW_LINE)
export const slowRu = { ...startOn('slow line, Russian', SLOW_LINE), device: { ...OWN_KEY, locale: 'ru' } }
export const returning = returnOn('fast line')
export const returningSlow = returnOn('slow line', SLOW_LINE)
export const returningGone = returnOn('no line', { ...SLOW_LINE, offline: true })

function scriptIn(locale: string, language: string): Figure {
  return figure({
    rows: {
      bytes: { label: `script to a usable composer, gzip, ${language}`, unit: 'kB', atMost: 100 },
      whole: { label: '  … here when the app itself takes a press, fast line', unit: 'kB', atMost: 100 },
    },
    rounds: 1,
    device: { ...OWN_KEY, locale },
    async sample(stage) {
      const { usable } = await start(stage, SLOW_LINE)
      const bytes = await sizeOf(await stage.page.evaluate(scriptsBy, { time: usable, event: 'startTime' } as const))
      await stage.devtools.send('Network.emulateNetworkConditions', FAST_LINE)
      await stage.devtools.send('Network.setCacheDisabled', { cacheDisabled: true })
      await stage.page.addInitScript(noteWhenAppRuns)
      await stage.page.goto(stage.path)
      const runs = stage.side === 'app' ? await stage.page.evaluate(() => appRunsAt) : Number.POSITIVE_INFINITY
      const whole = await sizeOf(await stage.page.evaluate(scriptsBy, { time: runs, event: 'responseEnd' } as const))
      return { bytes, whole }
    },
  })
}

async function sizeOf({ inline, files }: ReturnType<typeof scriptsBy>): Promise<number> {
  const fetched = await Promise.all(files.map(async (address) => (await fetch(address)).text()))
  const sizes = [inline, ...fetched].map((text) => gzipSync(text, { level: 9 }).length)
  return sizes.reduce((sum, size) => sum + size) / 1000
}

function startOn(name: string, line?: typeof SLOW_LINE): Figure {
  const target = line && { timesFloor: 2.5 }
  return figure({
    rows: {
      usable: { label: `usable composer, ${name}`, unit: 'ms', timesFloor: 2.5 },
      received: { label: '  … and the service has acknowledged that line', unit: 'ms', ...target },
    },
    rounds: 7,
    device: OWN_KEY,
    sample: (stage) => start(stage, line),
  })
}

/** The floor has no worker: it always starts on the fast line, from the browser's own cache. */
function returnOn(name: string, line?: typeof SLOW_LINE): Figure {
  return figure({
    rows: { usable: { label: `returning: list and usable composer, ${name}`, unit: 'ms', timesFloor: 2.5 } },
    rounds: 7,
    device: { ...OWN_KEY, worker: true },
    async sample(stage) {
      const { side, cloud, device, page, devtools, path } = stage
      await keepConversation(stage)
      await stage.showList()
      if (side === 'app') await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated')
      // Still the same process, which is the one that is slowed.
      await page.goto('/version.json')

      await page.addInitScript(pressEnterUntilTaken, { words: LINE, behind: side === 'app' ? '.chatrow' : '#log' })
      await devtools.send('Network.enable')
      if (side === 'app' && line) {
        await devtools.send('Network.emulateNetworkConditions', line)
        // The worker's own requests do not pass through the page's line.
        cloud.faults.http(/./, line.offline ? { hang: true } : { delay: line.latency })
      }
      const answer = await page.goto(path, { waitUntil: 'commit' })
      assert.equal(answer?.fromServiceWorker(), side === 'app')
      await device.bubble(LINE).waitFor({ state: 'attached' })
      return { usable: await page.evaluate(() => usableAt) }
    },
  })
}

async function keepConversation({ cloud, page, store }: Stage): Promise<void> {
  const earlier = store(messages(0, EARLIER_MESSAGES)).map((entry) => Object.assign(entry, { delivered: 1 }))
  await page.evaluate((kept) => localStorage.setItem('tamsel_hist', kept), JSON.stringify(earlier))
  cloud.script(() => {})
}

async function start(stage: Stage, line?: typeof SLOW_LINE) {
  const { cloud, device, page, devtools, path } = stage
  await keepConversation(stage)
  await page.addInitScript(pressEnterUntilTaken, { words: LINE, behind: '#ta' })
  await devtools.send('Network.enable')
  if (line) await devtools.send('Network.emulateNetworkConditions', line)

  await page.goto(path, { waitUntil: 'commit' })
  await cloud.until('input_ack')
  const ack = await page.waitForFunction(() => probe.handled.find(({ type }) => type === 'input_ack')?.at)
  await device.bubble(LINE).waitFor()
  assert.deepEqual(cloud.texts(ASSISTANT).slice(EARLIER_MESSAGES), [LINE])
  return { usable: await page.evaluate(() => usableAt), received: Number(await ack.jsonValue()) }
}

/**
 * Runs in the page: the most impatient user there can be. A field that nobody has seen yet is not usable. `behind` must
 * be there too: whoever returns wants the list as well.
 */
function pressEnterUntilTaken({ words, behind }: { words: string; behind: string }): void {
  const seen = new Promise<number>((resolve) => {
    const observer = new PerformanceObserver((list) => resolve(list.getEntries()[0]?.startTime ?? Number.NaN))
    observer.observe({ type: 'paint', buffered: true })
  })
  globalThis.usableAt = Promise.all([seen, press()]).then((times) => Math.max(...times))

  async function press(): Promise<number> {
    let field: HTMLTextAreaElement | null = null
    while (!field?.checkVisibility({ visibilityProperty: true }) || !document.querySelector(behind)) {
      await new Promise(requestAnimationFrame)
      field = document.querySelector('#ta')
      if (!field?.checkVisibility({ visibilityProperty: true })) document.getElementById('vtoggle')?.click()
    }
    // The first of these waits ends after the frame that shows the field.
    for (let pauseMs = 0; ; pauseMs = 4) {
      await new Promise((again) => setTimeout(again, pauseMs))
      field.value = words
      const at = performance.now()
      const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
      if (!field.dispatchEvent(enter)) return at
    }
  }
}

/** Runs in the page. The start is one task, and the first press after it is the app's. */
function noteWhenAppRuns(): void {
  globalThis.appRunsAt = new Promise((resolve) => {
    const look = () => (window.ewAppVer ? resolve(performance.now()) : setTimeout(look))
    look()
  })
}

/** Runs in the page. What was asked for shares the line, also before it has arrived. */
function scriptsBy({ time, event }: { time: number; event: 'startTime' | 'responseEnd' }) {
  const asked = performance.getEntriesByType('resource').filter((file) => Reflect.get(file, event) <= time)
  return {
    inline: Array.from(document.querySelectorAll('script:not([src])'), ({ textContent }) => textContent).join('\n'),
    files: asked.map(({ name }) => name).filter((address) => new URL(address).pathname.endsWith('.js')),
  }
}
