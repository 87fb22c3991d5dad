/** The inner loops, entered where the socket enters them in the built app. */

import assert from 'node:assert/strict'
import { sleep } from '@/util/wait'
import { FRAME } from '@/wire/frames'
import { announceDashboard } from '../../cloud/dashboard'
import { sendFullHistory } from '../../cloud/history'
import { linesOf } from '../../cloud/socket/line'
import { ASSISTANT, agentsOf, type EntryDraft, threadOfAgent } from '../../cloud/store'
import { figure } from '../figure'
import { messages, tagOf } from '../messages'
import { atRate, type Stage } from '../stage'

declare global {
  var touches: number
  var idleTimes: number[]
}

export const dispatch = figure({
  rows: { us: { label: 'dispatch of one frame (floor: JSON.parse)', unit: 'µs' } },
  rounds: 3,
  // The timed frames leave little to see, so one more is sent after them whose text must turn up
  // in the status line. That shows that the handler called here is the one that feeds the page.
  async sample({ side, page, showChat }) {
    await showChat()
    const frames = [
      { type: FRAME.PONG },
      { type: FRAME.USAGE, brain: 'agent:atlas', ctx: 88_900, max: 200_000 },
      { type: FRAME.DOING, brain: 'agent:nova', text: 'Reading the failing test', replyTo: 'w-1' },
      { type: FRAME.TASK_LOG, agentId: 'iris', seq: 7, kind: 'tool', text: 'Sorting the pictures by day', at: 1 },
    ].map((frame) => JSON.stringify(frame))
    const us: number[] = []
    // Seven batches give seven samples, each already a mean over thousands of frames.
    for (let batch = 0; batch < 7; batch++) us.push(await page.evaluate(microsecondsPerFrame, frames))
    await page.evaluate(microsecondsPerFrame, [
      JSON.stringify({ type: FRAME.DOING, text: 'Through', brain: ASSISTANT }),
    ])
    if (side === 'app') assert.match(String(await page.textContent('#status')), /Through/)
    return { us }
  },
})

export const merge = figure({
  rows: {
    known: { label: 'a frame of 600 parsed and merged into 600', unit: 'ms', atMost: 16 },
    news: { label: '  … with ten new: also sorted, pruned and saved', unit: 'ms', atMost: 16 },
    save: { label: '    of which the save, in two idle tasks of its own', unit: 'ms' },
  },
  rounds: 3,
  async sample(stage) {
    const { cloud, side, device, store } = stage
    cloud.freeze()
    store(messages(0, 600))
    await stage.showList()
    // As after a reconnect.
    const sendAll = (news: EntryDraft[]) => {
      store(news)
      for (const line of linesOf(cloud.me)) sendFullHistory(line, ASSISTANT)
    }
    // Nothing is added, so the page is handed the 600 messages that it already has.
    const known = await handlingOf(stage, FRAME.HISTORY, 2, 7, () => sendAll([]))
    // Only now, so that the list of idle times starts with the first merge that brings news.
    await stage.page.evaluate(timeIdleTasks)
    // One frame every 1,250 ms, so that each merge is saved before the next one comes. The news
    // are 600 to 609 first and 660 to 669 last.
    const merged = await handlingOf(stage, FRAME.HISTORY, 0.8, 7, (n) => sendAll(messages(600 + 10 * n, 10)))
    // A save takes two: one makes the text, the next writes it.
    const idle = side === 'app' ? await stage.page.evaluate(() => idleTimes) : merged.flatMap(() => [0, 0])
    assert.equal(idle.length, 2 * merged.length, 'Not every merge had a save of its own')
    // The idle tasks come in pairs: merge 0 has entries 0 and 1, merge 1 has 2 and 3. The
    // assertion above makes sure that the pairs have not slipped.
    const save = merged.map((_, n) => (idle[2 * n] ?? 0) + (idle[2 * n + 1] ?? 0))
    const news = merged.map((ms, n) => ms + (save[n] ?? 0))
    if (side === 'app') {
      const kept = (await device.stored('tamsel_hist'))?.match(/\(no\. \d+\)/g)
      // 600 and seven times ten make 670 messages, of which the newest 600 are kept: 70 to 669.
      assert.deepEqual(
        kept,
        Array.from({ length: 600 }, (_, at) => tagOf(70 + at)),
      )
    }
    return { known, news, save }
  },
})

export const dashboard = figure({
  rows: {
    ms: { label: 'an unchanged dashboard, 40 agents on 8 computers', unit: 'ms', atMost: 2 },
    touches: { label: '  changes to the page', unit: '', atMost: 0 },
    sheetMs: { label: "  under an agent's open settings sheet", unit: 'ms', atMost: 2 },
    sheetTouches: { label: '  changes to the page', unit: '', atMost: 0 },
  },
  rounds: 3,
  async sample(stage) {
    const { cloud, side, page, device } = stage
    keepFortyAgents(stage)
    await stage.showList()
    if (side === 'app') await page.locator('html[data-blocks]').waitFor()
    // Starts after the list is drawn, so that building the page is not counted.
    await page.evaluate(countTouches)
    const atHome = await unchangedDashboards()

    if (side === 'app') {
      assert.equal(await page.locator('.chatrow[data-k^="agent:"]').count(), 40)
      // A real change has to show up in its row. Otherwise no touches at all could just mean that
      // dashboards are not drawn. The row may be out of sight, so it need only be attached.
      cloud.changeAgent('otto-7', { name: 'Renamed' })
      await device.row('agent:otto-7').getByText('Renamed').waitFor({ state: 'attached' })
      await device.open('agent:atlas-7')
      await page.click('#chat-head-settings')
      await page.click('#mode')
      // Time for the sheet to come to rest, as its own changes would be taken for those of the
      // dashboard.
      await sleep(1000)
    }
    const underSheet = await unchangedDashboards()
    return { ...atHome, sheetMs: underSheet.ms, sheetTouches: underSheet.touches }

    async function unchangedDashboards() {
      // The counter is never set back, so the difference leaves out what happened while the sheet
      // was opened.
      const before = await page.evaluate(() => touches)
      const ms = await handlingOf(stage, FRAME.DASHBOARD, 5, 30, () => announceDashboard(cloud.me))
      return { ms, touches: (await page.evaluate(() => touches)) - before }
    }
  },
})

/** On eight computers, each with a short thread. Their ids are those of the demo's five, with `-0` to `-7`. */
export function keepFortyAgents({ cloud, store }: Stage): void {
  // Read before the computers are replaced, since the new ones are built from these.
  const five = agentsOf(cloud.me)
  cloud.me.computers = Array.from({ length: 8 }, (_, n) => ({
    computerId: `computer-${n}`,
    name: `Computer ${n}`,
    online: true,
    agents: five.map((agent) => ({ ...agent, agentId: `${agent.agentId}-${n}`, name: `${agent.name} ${n}` })),
  }))
  // Five messages each from a running number: agent 0 gets 0 to 4 and agent 39 gets 195 to 199, so
  // no tag stands in two threads.
  for (const [n, agent] of agentsOf(cloud.me).entries()) store(messages(5 * n, 5), threadOfAgent(agent))
}

/** How long the page's handler ran for each of the frames that `send` causes. */
async function handlingOf({ page }: Stage, type: string, perSecond: number, count: number, send: (n: number) => void) {
  // Drops what was handled earlier, so that older frames of the same type are not counted.
  await page.evaluate(() => probe.handled.splice(0).length)
  await atRate(perSecond, count, send)
  await sleep(500)
  const handled = (await page.evaluate(() => probe.handled)).filter((frame) => frame.type === type)
  // More than were asked for is fine, because one send can reach several lines. Fewer would mean
  // that the page fell behind or never got them.
  assert(handled.length >= count, `Only ${handled.length} of ${count} frames were handled`)
  return handled.map(({ ms }) => ms)
}

/** Runs in the page. The floor's handler parses these frames and does nothing with them. */
function microsecondsPerFrame(frames: string[]): number {
  const { socket } = probe
  if (!socket?.onmessage) throw new Error('The page does not listen')
  // Made before the clock starts and used again in each turn, so only the handler is timed.
  const events = frames.map((data) => new MessageEvent('message', { data }))
  const turns = 2000
  const start = performance.now()
  // Called directly, without the network or the browser's event queue. Four frames in 2,000 turns
  // are 8,000 calls, so 40 ms in all would be 5 µs a frame.
  for (let turn = 0; turn < turns; turn++) for (const event of events) socket.onmessage(event)
  return ((performance.now() - start) * 1000) / (turns * events.length)
}

/** Runs in the page. */
function timeIdleTasks(): void {
  // The browser's own function has to be kept before it is replaced, or the wrapper would call
  // itself.
  const request = requestIdleCallback
  globalThis.idleTimes = []
  globalThis.requestIdleCallback = (task, options) =>
    request((deadline) => {
      const start = performance.now()
      task(deadline)
      // Noted after the task has run, in the order in which the tasks ran; merge relies on that
      // order for its pairs.
      idleTimes.push(performance.now() - start)
    }, options)
}

/** Runs in the page. */
function countTouches(): void {
  globalThis.touches = 0
  const observer = new MutationObserver((changes) => {
    // Counts single changes, not calls of the observer, which gets several at once.
    touches += changes.length
  })
  // The whole document with elements, attributes and text, so that even writing the same attribute
  // value again counts as a touch.
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
}
