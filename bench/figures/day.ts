/** A page that is left open: what each round of ordinary use leaves behind, and what the page costs while it rests. */

import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { sleep } from '@/util/wait'
import { ASSISTANT, threadsOf } from '../../cloud/store'
import { watchAddresses } from '../../tests/support/files'
import { plugMicrophone } from '../../tests/support/microphone'
import { level } from '../../tests/support/output-recorder'
import { spokenReply } from '../../tests/support/voice-frames'
import { figure } from '../figure'
import type { Stage } from '../stage'
import { startCall } from './call'
import { memory } from './log'

/** The first fills what the app keeps on purpose: texts, rooms, the newest messages of each thread. */
const WARM_ROUNDS = 3
/**
 * The growth is divided by this, so one odd round weighs only a quarter.
 */
const ROUNDS = 4
const MESSAGES = 1000
/**
 * A third of a minute; wakeUps multiplies what it counts by three.
 */
const REST_MS = 20_000
const SETTLED_MS = 15_000
const MINUTE_MS = 60_000

export const day = figure({
  rows: {
    heap: { label: 'grown in each round of use: heap', unit: 'kB', atMost: 100 },
    buffers: { label: '  … buffers', unit: 'kB', atMost: 100 },
    nodes: { label: '  … nodes', unit: '', atMost: 50 },
    listeners: { label: '  … listeners', unit: '', atMost: 5 },
    contexts: { label: '  … audio contexts', unit: '', atMost: 0 },
    workers: { label: '  … workers', unit: '', atMost: 0 },
    blobs: { label: '  … blob addresses', unit: '', atMost: 0 },
    before: { label: 'wake-ups a minute at rest, before any sound', unit: '' },
    after: { label: '  … more of them after a spoken reply', unit: '', atMost: 300 },
  },
  rounds: 1,
  onlyByName: true,
  appOnly: true,
  device: { input: 'voice' },
  // First the page at rest, before and after its first sound, then the rounds of use. That order
  // matters: once a reply has played, there is no more page that has never made a sound.
  async sample(stage) {
    const { page, cloud, devtools } = stage
    cloud.script((turn) => turn.say('Fine.'))
    await stage.showChat()
    // Set up before the rounds, so that it sees the blob addresses they make.
    const addresses = await watchAddresses(page)
    await devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 })

    const before = await wakeUps(page)
    await hearReply(stage, 900)
    // Time for whatever the reply started to come to rest, so that what is counted next is what
    // stays.
    await sleep(SETTLED_MS)
    const after = (await wakeUps(page)) - before

    const mic = await plugMicrophone(stage)
    // Apart from the 900 used above, and set before the first call of use, which counts it up.
    let turn = 1000
    for (let round = 0; round < WARM_ROUNDS; round++) await use(round)
    const early = { ...(await held(stage)), blobs: await addresses() }
    // The round numbers go on from the warm ones, 3 to 6, so that texts and picture names are new
    // each time.
    for (let round = WARM_ROUNDS; round < WARM_ROUNDS + ROUNDS; round++) await use(round)
    const late = { ...(await held(stage)), blobs: await addresses() }

    // The mean for one round: a heap that goes from 12.0 to 12.4 MB has grown by 0.1, which is
    // reported as 100 kB. Buffers are counted in bytes and so are divided instead.
    const grown = (what: keyof typeof late) => (late[what] - early[what]) / ROUNDS
    return {
      heap: grown('heap') * 1000,
      buffers: grown('buffers') / 1000,
      nodes: grown('nodes'),
      listeners: grown('listeners'),
      contexts: grown('contexts'),
      workers: grown('workers'),
      blobs: grown('blobs'),
      before,
      after,
    }

    async function use(round: number): Promise<void> {
      for (let call = 0; call < 3; call++) {
        await startCall(stage)
        await mic.speak()
        await cloud.until('reply_end')
        await page.click('#talkbar')
        // The next startCall waits for the live class and would take the one left by this call for
        // its own.
        await page.waitForSelector('#talkbar:not(.live)')
      }
      for (let message = 0; message < 3; message++) {
        // Keys go to whatever has the focus, and the last click was on the talk bar.
        await page.locator('#log').focus()
        await page.keyboard.down('Space')
        // The hum lies wholly within the time that the key is held.
        await mic.hum(300, 1)
        await page.keyboard.up('Space')
        await cloud.until('reply_end')
      }
      for (let reply = 0; reply < 3; reply++) await hearReply(stage, ++turn)
      await lookAtPicture(stage, round)
      for (const [at, thread] of threadsOf(cloud.me).entries()) {
        const drafts = Array.from({ length: MESSAGES / 5 }, (_, n) => ({ text: `Line ${round}.${at}.${n}` }))
        stage.deliver(drafts, thread)
        await stage.device.open(thread)
      }
      // Each round ends where it began, so both measurements see the same thread open, and the
      // next picture goes to the thread on screen.
      await stage.device.open(ASSISTANT)
    }
  },
})

async function hearReply({ cloud }: Stage, turn: number): Promise<void> {
  const reply = spokenReply(cloud, turn)
  reply.say('A short answer.', level(0.2, 500))
  reply.end()
  // Longer than the half second of sound, so that replies do not run into each other.
  await sleep(1500)
}

async function lookAtPicture({ page, cloud }: Stage, round: number): Promise<void> {
  const bytes = Buffer.from(await page.screenshot({ type: 'jpeg' }))
  cloud.show(ASSISTANT, { name: `photo-${round}.jpg`, mime: 'image/jpeg', bytes })
  await page.locator('#log img.media').last().click()
  await page.keyboard.press('Escape')
}

/** After a collection. What a prototype's objects are counted by keeps none of them. */
async function held(stage: Stage) {
  const { page, devtools } = stage
  await sleep(SETTLED_MS)
  // Comes first because it collects the garbage; the counters below would otherwise include what
  // is already let go.
  const { heap, nodes } = await memory(stage)
  // The bytes behind array buffers, which lie outside the heap's own figure. Decoded sound would
  // show up here.
  const { backingStorageSize } = await devtools.send('Runtime.getHeapUsage')
  const { jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const { result } = await devtools.send('Runtime.evaluate', { expression: 'AudioContext.prototype' })
  assert(result.objectId)
  // Gives a handle to an array of the living objects with this prototype. The array stays in the
  // page, where the function below reads its length.
  const { objects } = await devtools.send('Runtime.queryObjects', { prototypeObjectId: result.objectId })
  const count = { functionDeclaration: 'function () { return this.length }', returnByValue: true }
  const contexts = await devtools.send('Runtime.callFunctionOn', { objectId: objects.objectId, ...count })
  // The array itself holds on to each context in it and would keep them alive until the next
  // measurement.
  await devtools.send('Runtime.releaseObject', { objectId: objects.objectId ?? '' })
  return {
    heap,
    nodes,
    buffers: backingStorageSize,
    listeners: jsEventListeners,
    contexts: Number(contexts.result.value),
    workers: page.workers().length,
  }
}

/** How often the browser's threads woke up to do something, per minute. Only Linux tells. */
async function wakeUps(page: Page): Promise<number> {
  // Process information is given to a session with the browser as a whole, not to one with a page.
  const session = await page.context().browser()?.newBrowserCDPSession()
  assert(session)
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  // The list is fixed before the rest begins, so a thread that starts during it is not counted.
  const threads = processInfo.flatMap(({ id }) => threadsOfProcess(id))
  const before = threads.map(switchesOf)
  await sleep(REST_MS)
  // A thread that ended meanwhile reads as 0: one that stood at 500 would give -500 and eat up the
  // wake-ups of others, so it counts as 0.
  const woken = threads.map((thread, at) => Math.max(0, switchesOf(thread) - (before[at] ?? 0)))
  // 100 switches in 20 seconds are 300 a minute. Where there is no /proc the list is empty, and
  // the sum throws rather than report a quiet page.
  return Math.round((woken.reduce((sum, times) => sum + times) * MINUTE_MS) / REST_MS)
}

function threadsOfProcess(pid: number): string[] {
  const folder = `/proc/${pid}/task`
  // A process may have ended since it was listed, and then has no folder.
  return existsSync(folder) ? readdirSync(folder).map((thread) => `${folder}/${thread}/status`) : []
}

/** 0 for a thread that has ended. */
function switchesOf(status: string): number {
  const text = existsSync(status) ? readFileSync(status, 'utf8') : ''
  // A thread switches voluntarily when it goes to wait, so each switch stands for one later
  // wake-up. The line start in the pattern matters: nonvoluntary_ctxt_switches contains the same
  // words.
  return Number(/^voluntary_ctxt_switches:\s*(\d+)/m.exec(text)?.[1] ?? 0)
}
