/** The conversation on screen: a thread is shown, a line is sent, a reply and then a flood come in. */

import assert from 'node:assert/strict'
import { sleep } from '@/util/wait'
import { ASSISTANT, threadsOf } from '../../cloud/store'
import { figure, type Row } from '../figure'
import { message, messages, piece, tagOf } from '../messages'
import { atRate, type Stage } from '../stage'

const LONG_TASK_MS = 50
/** How many of a thread's messages the app draws. */
const WINDOW = 60
/**
 * About 16.7 ms, the time of one frame on a screen of 60 a second.
 */
const FRAME_MS = 1000 / 60
/** Longer than the app waits between two saves. */
const SAVED_MS = 1200

declare global {
  var frameTimes: number[]
}

export const show = figure({
  rows: shownRows('300 messages handed over and shown'),
  rounds: 7,
  sample: handOver300,
})

export const open = figure({
  rows: shownRows('a thread of 300 opened (floor: 300 handed over)'),
  rounds: 7,
  // The bare page has no list to open a thread from, so its side takes the time of a plain
  // handover of as many messages.
  async sample(stage) {
    if (stage.side === 'floor') return handOver300(stage)
    // An agent's thread: the assistant's is drawn behind the list at the start.
    const thread = 'agent:atlas'
    stage.store(messages(0, 300), thread)
    await stage.showList()
    const ms = await stage.timed('click', tagOf(299), () => stage.device.row(thread).click(), WINDOW)
    await assertDrawn(stage, 300)
    return ms
  },
})

export const enter = figure({
  rows: { ms: { label: 'Enter to painted bubble', unit: 'ms', timesFloor: 1.2 } },
  rounds: 3,
  // Twelve lines, one after the other, each typed, sent and acknowledged before the next. Each
  // gives one time.
  async sample({ cloud, device, page, store, showChat, timed }) {
    store(messages(0, 300))
    cloud.script(() => {})
    await showChat()
    // The tags go on from the stored ones, 300 to 311, so the text waited for cannot be found in
    // an older bubble.
    const lines = Array.from({ length: 12 }, (_, n) => `Thank you, please go on ${tagOf(300 + n)}`)
    const ms: number[] = []
    for (const line of lines) {
      await device.composer.fill(line)
      // Lets the work caused by filling in the text finish, so that it is not charged to the key.
      await sleep(400)
      ms.push((await timed('Enter', line, () => page.keyboard.press('Enter'))).shown)
      await cloud.until('input_ack')
      await sleep(300)
    }
    // After the 300 stored messages come exactly these twelve, in order and none twice.
    assert.deepEqual(cloud.texts(ASSISTANT).slice(300), lines)
    return { ms }
  },
})

export const reply = figure({
  rows: {
    pieces: { label: '4,000 characters in ten pieces: frames dropped', unit: '', atMost: 0 },
    end: { label: '  … and when its turn ends and the history confirms it', unit: '', atMost: 0 },
  },
  rounds: 5,
  async sample(stage) {
    const { cloud, device, page } = stage
    stage.store(messages(0, 300))
    await stage.showChat()
    // The promise carries the frame times out of the turn. The script is set at once, before the
    // question is asked that sets it off.
    const spoken = new Promise<number[]>((resolve) =>
      cloud.script(async (turn) => {
        // By then the question's own bubble should be drawn, so its frames stay out of the count.
        await turn.pause(500)
        await page.evaluate(noteFrameTimes)
        // One piece every 200 ms, two seconds in all.
        await atRate(5, 10, (n) => turn.say(piece(300 + n, 400)))
        await turn.pause(300)
        // Takes the times out but leaves the same array in place. The page goes on filling it, so
        // the end of the turn is counted by itself.
        resolve(await page.evaluate(() => frameTimes.splice(0)))
      }),
    )
    await device.say('Tell me all of it')
    const pieces = droppedAmong(await spoken)
    await cloud.until('reply_end')
    // The save that follows the turn belongs to the second count.
    await sleep(SAVED_MS)
    const end = droppedAmong(await page.evaluate(() => frameTimes))
    // The pieces bear the tags 300 to 309, hence an end of 310 and a count of ten.
    await assertDrawn(stage, 310, 10)
    return { pieces, end }
  },
})

export const stream = figure({
  rows: {
    long: { label: '500 messages at 50 a second: tasks over 50 ms', unit: '', atMost: 0 },
    longest: { label: '  longest task', unit: 'ms', atMost: LONG_TASK_MS },
    lag: { label: '  the last one, from sent to shown', unit: 'ms', atMost: 100 },
    heap: { label: '  heap after that', unit: 'MB', atMost: 10 },
  },
  rounds: 3,
  async sample(stage) {
    await stage.showChat()
    let lag = 0
    // The wait for the save is inside the measured span, so a long task that it causes counts too.
    const tasks = await stage.tasksDuring(async () => {
      await atRate(50, 500, (n) => stage.deliver([message(n)]))
      // On the sender's clock, so that frames which queue up in front of the page count.
      const sentAt = performance.now()
      await shown(stage, 499)
      lag = performance.now() - sentAt
      await sleep(SAVED_MS)
    })
    await assertDrawn(stage, 500)
    const long = tasks.filter((ms) => ms > LONG_TASK_MS).length
    return { long, longest: Math.max(...tasks), lag, heap: (await memory(stage)).heap }
  },
})

export const flood = figure({
  rows: { longest: { label: 'longest task while 2,000 entries come in', unit: 'ms', atMost: LONG_TASK_MS } },
  rounds: 3,
  async sample(stage) {
    await stage.showChat()
    // Ten to a frame, for each thread in turn; the last frame is for the open one.
    const threads = threadsOf(stage.cloud.me)
    const tasks = await stage.tasksDuring(async () => {
      // Counts down so that the last frame falls on index 0. With six threads, say, the first
      // frame goes to index 1 and frame 199 to index 0, which has to be the open thread, since its
      // message 1999 is waited for next.
      await atRate(20, 200, (n) => stage.deliver(messages(10 * n, 10), threads[(199 - n) % threads.length]))
      await shown(stage, 1999)
      await sleep(SAVED_MS)
    })
    // The last message stands in the store, so the save did take place within the measured time.
    if (stage.side === 'app') assert((await stage.device.stored('tamsel_hist'))?.includes(tagOf(1999)), 'Not saved')
    return { longest: Math.max(...tasks) }
  },
})

export const heap = figure({
  rows: {
    heap: { label: 'heap after 10,000 messages', unit: 'MB', atMost: 10 },
    growth: { label: '  grown since message 2,000 ("flat")', unit: 'MB', atMost: 1 },
    nodes: { label: '  nodes alive', unit: '' },
  },
  rounds: 1,
  async sample(stage) {
    await stage.showChat()
    // Memory does not depend on speed.
    await stage.devtools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
    // Both readings are taken in the same way, so what the first 2,000 messages fill for good
    // drops out of the growth.
    const early = await memoryAfter(0, 2000)
    const late = await memoryAfter(2000, 10_000)
    await assertDrawn(stage, 10_000)
    return { ...late, growth: late.heap - early.heap }

    async function memoryAfter(from: number, to: number) {
      for (let n = from; n < to; n += 50) {
        stage.deliver(messages(n, 50))
        // Waits until the last of each fifty is painted; otherwise frames would pile up and be
        // measured as memory.
        await shown(stage, n + 49)
      }
      await sleep(SAVED_MS)
      return memory(stage)
    }
  },
})

function shownRows(label: string): Record<'shown' | 'whole', Row> {
  return {
    shown: { label, unit: 'ms', timesFloor: 1 },
    whole: { label: `  … and all of the last ${WINDOW} are drawn`, unit: 'ms', timesFloor: 1 },
  }
}

async function handOver300(stage: Stage) {
  await stage.showChat()
  const ms = await stage.timed('message', tagOf(299), () => stage.deliver(messages(0, 300)), WINDOW)
  await assertDrawn(stage, 300)
  return ms
}

/**
 * Counts the frames missing between those painted. Times of 0, 17 and 50 give gaps of 17 and 33
 * ms, which round to one and two frames, so one was dropped. A gap under half a frame rounds to
 * zero and must not count as minus one.
 */
function droppedAmong(times: number[]): number {
  assert(times.length > 1, 'The page painted no frames')
  const gaps = times.slice(1).map((time, at) => time - (times[at] ?? time))
  return gaps.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / FRAME_MS) - 1), 0)
}

function shown({ page }: Stage, n: number): Promise<number> {
  // The tag goes along as an argument, since the function runs in the page and cannot see n. The
  // call returns once the promise there resolves.
  return page.evaluate((words) => probe.painted(words), tagOf(n))
}

/** The last `count` messages below `end` stand in the log, in order and with their Markdown drawn. */
async function assertDrawn({ page }: Stage, end: number, count = WINDOW): Promise<void> {
  const texts = await page.locator('#log .bubble').allTextContents()
  // Bubbles without a tag are passed over, and older ones may stand above the wanted ones. For an
  // end of 300 and a count of 60 the last tags must be 240 to 299.
  const tags = texts.map((text) => /\(no\. \d+\)/.exec(text)?.[0]).filter(Boolean)
  const wanted = Array.from({ length: count }, (_, at) => tagOf(end - count + at))
  assert.deepEqual(tags.slice(-count), wanted)
  assert(!texts.join().includes('**'), 'Markdown stands in the log as it was written')
}

/** After a collection: the script's heap together with that of the page's nodes, styles and layout. */
export async function memory({ page, devtools }: Stage) {
  // The probe's notes on handled frames would count as the app's memory. Whoever needs them has to
  // read them before this call. Only their number is sent back, not the notes.
  await page.evaluate(() => probe.handled.splice(0).length)
  await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize, embedderHeapUsedSize } = await devtools.send('Runtime.getHeapUsage')
  const { nodes } = await devtools.send('Memory.getDOMCounters')
  return { heap: (usedSize + embedderHeapUsedSize) / 1e6, nodes }
}

/** Runs in the page. */
function noteFrameTimes(): void {
  globalThis.frameTimes = []
  // Asks for the next frame each time and never stops, so the list grows until somebody empties
  // it.
  requestAnimationFrame(function note(time) {
    frameTimes.push(time)
    requestAnimationFrame(note)
  })
}
