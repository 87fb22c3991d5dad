/** One sample's world: a service of its own, and a slowed phone that is signed in to it and shows the app or the floor. */

import assert from 'node:assert/strict'
import type { Browser } from 'playwright-core'
import { asList, asNumber, asRecord, parseJson } from '@/util/read'
import { sleep } from '@/util/wait'
import { announceEntries } from '../cloud/history'
import { createCloud } from '../cloud/server'
import { ASSISTANT, addEntry, type EntryDraft } from '../cloud/store'
import { type DeviceOptions, openDevice } from '../tests/support/device'
import { type Cause, installProbe } from './probe'

export type Side = 'app' | 'floor'
export type Stage = Awaited<ReturnType<typeof openStage>>

export const CPU_SLOWDOWN = 4
export const FLOOR_PAGE = 'floor.html'

/** A second after the start the app fetches its other rooms. */
const STARTED_MS = 1800
const ENTRANCE_MS = 500
const MARK = 'bench'

export async function openStage(browser: Browser, appDir: string, side: Side, options: DeviceOptions = {}) {
  const cloud = await createCloud({ appDir })
  const device = await openDevice(browser, cloud, side, options)
  const { page, context } = device
  const path = side === 'app' ? '/' : `/${FLOOR_PAGE}`
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  await page.addInitScript(installProbe)

  // The slowing belongs to a process, so the page is given its process first. No file of the app is fetched by this.
  await page.goto('/manifest.webmanifest')
  const devtools = await context.newCDPSession(page)
  await devtools.send('Emulation.setCPUThrottlingRate', { rate: CPU_SLOWDOWN })

  return { side, cloud, device, page, devtools, path, showList, showChat, store, deliver, timed, tasksDuring, close }

  /** Connected and at rest. The floor has no list and shows its log. */
  async function showList(): Promise<void> {
    await page.goto(path)
    await page.waitForFunction(() => probe.handled.some(({ type }) => type === 'ask_sync'))
    await sleep(STARTED_MS)
  }

  async function showChat(): Promise<void> {
    await showList()
    if (side === 'app') await device.open(ASSISTANT)
    await sleep(ENTRANCE_MS)
  }

  /** Into the service's store, without telling the device. */
  function store(drafts: EntryDraft[], thread = ASSISTANT) {
    return drafts.map((draft) => addEntry(cloud.me, thread, draft))
  }

  /** As one frame. */
  function deliver(drafts: EntryDraft[], thread = ASSISTANT): void {
    announceEntries(cloud.me, thread, store(drafts, thread))
  }

  /** Milliseconds from the event that `act` causes to the frame that shows `words`, and to the one with `count` bubbles. */
  async function timed(event: Cause, words: string, act: () => unknown, count = 1) {
    await page.evaluate((wanted) => probe.timeFrom(...wanted), [event, words, count] as const)
    const [ms] = await Promise.all([page.evaluate(() => probe.timed), act()])
    assert(ms)
    return ms
  }

  /**
   * The length of every task on the page's main thread, from a trace: the page itself hears only of long ones.
   * "tdur" leaves out the time in which the machine ran something else.
   */
  async function tasksDuring(act: () => Promise<void>, clock: 'dur' | 'tdur' = 'dur'): Promise<number[]> {
    await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline', 'blink.user_timing'] })
    const mark = () => page.evaluate((name) => void performance.mark(name), MARK)
    await mark()
    await act()
    const events = asList(asRecord(parseJson(String(await browser.stopTracing()))).traceEvents).map(asRecord)
    const main = events.find(({ name }) => name === MARK)
    assert(main, 'The trace does not show the page')
    const tasks = events.filter(({ name, pid, tid }) => name === 'RunTask' && pid === main.pid && tid === main.tid)
    assert(tasks.length > 0, 'The trace shows no task')
    return tasks.filter(({ ts }) => Number(ts) > Number(main.ts)).map((task) => (asNumber(task[clock]) ?? 0) / 1000)
  }

  async function close(): Promise<void> {
    await context.close()
    cloud.close()
    assert.deepEqual([...errors, ...cloud.journal.of('crash')], [])
  }
}

/** Calls `step` at a fixed rate, whether or not the page keeps up. */
export async function atRate(perSecond: number, steps: number, step: (n: number) => void): Promise<void> {
  const start = performance.now()
  for (let n = 0; n < steps; n++) {
    await sleep(Math.max(0, start + (n * 1000) / perSecond - performance.now()))
    step(n)
  }
}
