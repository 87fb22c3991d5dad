/** An agent at work: words and steps pouring in, a huge change, a full sheet of background tasks. The floor has none. */

import assert from 'node:assert/strict'
import { sleep } from '@/util/wait'
import { FRAME } from '@/wire/frames'
import type { HelperLane } from '@/wire/types'
import { figure } from '../figure'
import { messages, piece } from '../messages'
import { atRate, type Stage } from '../stage'

const THREAD = 'agent:atlas'
const LONG_TASK_MS = 50

export const narration = figure({
  rows: {
    longest: { label: '50 narration pieces and 10 steps a second: longest task', unit: 'ms', atMost: LONG_TASK_MS },
    key: { label: '  a key press, until painted', unit: 'ms', atMost: 50 },
  },
  rounds: 3,
  async sample(stage) {
    const { cloud, device, page } = stage
    // Empty lists add no values to the floor's column, where a 0 would count as a measurement.
    if (stage.side === 'floor') return { longest: [], key: [] }
    stage.store(messages(0, 60), THREAD)
    await showAgent(stage)
    cloud.changeAgent('atlas', { busy: true, startedAt: Date.now() })
    await device.composer.focus()
    // The handle keeps the live array in the page. The listener goes on filling it, and its
    // contents are copied out only at the end.
    const presses = await page.evaluateHandle(timeKeyPresses)
    // 3,995 characters and " End." make 4,000, which is 400 pieces of ten. The check on the last
    // word therefore shows that the final piece was drawn.
    const words = `${piece(60, 4000).slice(0, 3995)} End.`

    const tasks = await stage.tasksDuring(async () => {
      const pouring = atRate(50, 400, (seq) => {
        const about = { agentId: 'atlas', seq, at: Date.now() }
        cloud.faults.send({ type: FRAME.NARRATION_DELTA, ...about, text: words.slice(10 * seq, 10 * seq + 10) })
        if (seq % 5 === 0)
          cloud.faults.send({ type: FRAME.AGENT_TOOL_EVENT, ...about, toolName: 'Read', label: 'Reading' })
      })
      // Twenty keys 370 ms apart take about 7.4 s, inside the 8 s of pouring. The interval is no
      // multiple of the 20 ms between pieces, so the presses don't all meet them at the same
      // point.
      await Promise.all([pouring, page.keyboard.type('x'.repeat(20), { delay: 370 })])
      await sleep(300)
    })
    assert.match((await page.textContent('.als')) ?? '', /End\.$/)
    assert.equal(await page.textContent('.awl-tx'), 'Reading files (40)')
    return { longest: Math.max(...tasks), key: await presses.jsonValue() }
  },
})

export const changes = figure({
  rows: { ms: { label: '20 edits of 3,000 lines, from the answer to the paint', unit: 'ms', atMost: 200 } },
  rounds: 5,
  async sample(stage) {
    const { cloud, page } = stage
    if (stage.side === 'floor') return { ms: [] }
    // As long as 60,000 lines can be within the bytes that one answer may have.
    const lines = Array.from({ length: 3000 }, (_, n) => `${' -+'[n % 3]}a${n} = b`)
    const steps = Array.from({ length: 20 }, (_, n) => ({ t: 'Edit', a: 'big.ts', u: `edit-${n}` }))
    const hunks = [{ os: 1, ol: 2000, ns: 1, nl: 2000, lines }]
    // The steps in the message carry only an id. The hunks are kept under that same id, so the two
    // must match.
    for (const { u: id } of steps) cloud.me.work.edits.set(id, { id, st: 'ok', path: 'big.ts', hunks })
    stage.store([{ text: 'Rewritten.', work: { steps } }], THREAD)
    await showAgent(stage)

    // The answer is held back while the click's own work settles, and the timer is in place before
    // it is let go.
    const answerComes = cloud.faults.hold(FRAME.DIFF_RESULT)
    await page.click('.wk-dl')
    await sleep(600)
    const timing = await page.evaluateHandle(timeUntilRows)
    answerComes()
    const ms = await timing.evaluate(({ done }) => done)
    // The time ends with the first painted rows. This makes sure that the twentieth block came
    // too.
    await page.locator('.wkd-blk').nth(19).waitFor()
    return { ms }
  },
})

export const tasks = figure({
  rows: {
    other: { label: '20 tasks of 40 lanes, all unfolded: changes beside the clocks', unit: '', atMost: 0 },
    longest: { label: '  longest task', unit: 'ms' },
  },
  rounds: 3,
  async sample(stage) {
    const { cloud, page } = stage
    if (stage.side === 'floor') return { other: [], longest: [] }
    const startAt = Date.now()
    const lanes = Array.from(
      { length: 40 },
      (_, i): HelperLane => ({ i, l: `Lane ${i}`, p: 0, st: 'running', startAt }),
    )
    const phases = [{ i: 0, t: 'All at once', n: 40, d: 0 }]
    for (let n = 0; n < 20; n++) cloud.background({ agentId: 'atlas', kind: 'team', name: `Team ${n}`, phases, lanes })
    await showAgent(stage)
    await page.click('#helperstrip')
    await page.evaluate(unfoldAll)
    assert.equal(await page.locator('.hs-lane').count(), 800)

    // The changes made by unfolding must be over before the observer starts, or they would count
    // as changes beside the clocks.
    await sleep(1000)
    const seen = await page.evaluateHandle(countChanges)
    const longest = Math.max(...(await stage.tasksDuring(() => sleep(6500))))
    const { clocks, other } = await seen.jsonValue()
    // A sheet that had stopped altogether would also show no other changes, so ticking clocks are
    // needed for the 0 to mean something.
    assert(clocks > 0, 'The clocks stood still')
    return { other, longest }
  },
})

async function showAgent({ showList, device }: Stage): Promise<void> {
  await showList()
  await device.open(THREAD)
  await sleep(1500)
}

// These run in the page. A message posted from an animation frame is taken once that frame is painted.

export function timeKeyPresses(): number[] {
  const times: number[] = []
  // The timestamp is that of the key itself, so a wait behind a long task is included: pressed at
  // 1000 and painted by 1032 gives 32 ms.
  addEventListener('keydown', ({ timeStamp }) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => times.push(performance.now() - timeStamp)
    requestAnimationFrame(() => port2.postMessage(0))
  })
  return times
}

function timeUntilRows() {
  const done = new Promise<number>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () =>
      resolve(performance.now() - Number(probe.handled.find(({ type }) => type === 'diff_result')?.at))
    const look = () => (document.querySelector('.wkd-l') ? port2.postMessage(0) : requestAnimationFrame(look))
    look()
  })
  // A bare promise would be awaited by evaluateHandle, and the caller releases the answer only
  // after that call returns. Inside an object it comes back at once.
  return { done }
}

function unfoldAll(): void {
  const next = () => document.querySelector<HTMLElement>('#hsheet [aria-expanded="false"]')
  // The sheet is searched again after each click, since opening one part may bring in further
  // closed ones. The loop ends only if a click changes aria-expanded before the next search.
  while (next()) next()?.click()
}

function countChanges() {
  const seen = { clocks: 0, other: 0 }
  const everything = { subtree: true, childList: true, attributes: true, characterData: true }
  new MutationObserver((records) => {
    // Setting an element's textContent is recorded on the element, so a clock's new time counts as
    // a clock. Changing a text node in place has that node as its target, which is no Element, and
    // counts as other.
    for (const { target } of records) seen[target instanceof Element && target.matches('.hs-el') ? 'clocks' : 'other']++
  }).observe(document.getElementById('hsheet') ?? document, everything)
  return seen
}
