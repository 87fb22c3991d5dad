/** Everything at once: a call with spoken replies, an agent narrating, dashboards of 40 agents, and somebody typing. */

import assert from 'node:assert/strict'
import { sleep } from '@/util/wait'
import { FRAME } from '@/wire/frames'
import { agentsOf } from '../../cloud/store'
import { plugMicrophone } from '../../tests/support/microphone'
import { type Ear, level, recordOutput } from '../../tests/support/output-recorder'
import { spokenReply } from '../../tests/support/voice-frames'
import { figure } from '../figure'
import { messages, piece } from '../messages'
import { atRate, type Stage } from '../stage'
import { startCall } from './call'
import { keepFortyAgents } from './loops'
import { timeKeyPresses } from './work'

/**
 * One of the forty that keepFortyAgents makes, so that must run before anything is stored, opened
 * or changed under this id.
 */
const AGENT = 'atlas-0'
const THREAD = `agent:${AGENT}`
const SECONDS = 60
const LONG_TASK_MS = 50
const KEYS_A_SECOND = 4
const WORDS_A_SECOND = 20
const PIECE_MS = 100
/**
 * Forty pieces of 100 ms make each reply four seconds long.
 */
const PIECES = 40

export const busyMinute = figure({
  rows: {
    long: { label: 'the busy minute: tasks over 50 ms', unit: '', atMost: 0 },
    longest: { label: '  longest task', unit: 'ms', atMost: LONG_TASK_MS },
    gaps: { label: '  gaps and clicks in the spoken replies', unit: '', atMost: 0 },
    key: { label: '  a key press, until painted', unit: 'ms', atMost: 50 },
    slowestKey: { label: '  … the slowest of them', unit: 'ms', atMost: 50 },
  },
  rounds: 1,
  device: { input: 'voice' },
  appOnly: true,
  // All the parts run side by side on the one page, and the checks after them prove that each load
  // really arrived. Without those, a call that ended early or a narration that got lost would make
  // the minute look better than it was.
  async sample(stage) {
    const { cloud, device, page } = stage
    keepFortyAgents(stage)
    // The numbering goes on where keepFortyAgents stops: its last thread holds 195 to 199, so this
    // one gets 200 to 259 on top of its own.
    stage.store(messages(200, 60), THREAD)
    // A script that says nothing, so the replies that are heard come from gapsInReply alone.
    cloud.script(() => {})
    await stage.showList()
    await device.connected()
    await device.open(THREAD)
    const mic = await plugMicrophone(stage)
    const ear = await recordOutput(device)
    await startCall(stage)
    await page.click('#vtoggle')
    // The result stays in the page behind a handle and is read only once the typing is over.
    const presses = await page.evaluateHandle(timeKeyPresses)
    await sleep(1000)

    // Its length also numbers the turns: 1000, 1001 and so on. At least one turn has to end up in
    // it, because the sum below has no start value.
    const gaps: number[] = []
    async function converse(): Promise<void> {
      // The clock is looked at only between turns, so a turn that has begun is heard to its end.
      // No new one begins in the last five seconds, as a reply alone takes four.
      for (const until = Date.now() + 1000 * (SECONDS - 5); Date.now() < until; ) {
        await mic.speak()
        await cloud.until('stt')
        gaps.push(await gapsInReply(stage, ear, 1000 + gaps.length))
      }
    }
    const tasks = await stage.tasksDuring(async () => {
      // The end of each turn takes the narration off the screen.
      await Promise.all([converse(), narrate(stage), page.waitForSelector('.als'), changeAgents(stage), type(stage)])
    })

    assert.equal(await page.evaluate(() => microphone.live().length), 1, 'The call has ended')
    // 60 seconds at 4 keys make 240 characters; fewer would mean that key presses were lost.
    assert.equal((await device.composer.inputValue()).length, SECONDS * KEYS_A_SECOND)
    // The type is written out here because a function that runs in the page cannot see FRAME.
    const narrated = await page.evaluate(() => probe.handled.filter(({ type }) => type === 'narration_delta').length)
    assert.equal(narrated, SECONDS * WORDS_A_SECOND)
    const key = await presses.jsonValue()
    return {
      long: tasks.filter((ms) => ms > LONG_TASK_MS).length,
      longest: Math.max(...tasks),
      gaps: gaps.reduce((sum, count) => sum + count),
      key,
      slowestKey: Math.max(...key),
    }
  },
})

/** Each piece comes just in time and has a level of its own, so a faultless reply is as many runs as pieces. */
async function gapsInReply({ cloud, page }: Stage, ear: Ear, turn: number): Promise<number> {
  // The levels go 0.1, 0.2, 0.3, 0.4, 0.5 and start again, so no two neighbours are alike and each
  // border between pieces starts a new run.
  const pieces = Array.from({ length: PIECES }, (_, n) => level(0.1 + (n % 5) / 10, PIECE_MS))
  const text = `This is spoken reply ${turn}.`
  const reply = spokenReply(cloud, turn, { brain: THREAD })
  // Otherwise the runs of the reply before would be counted with this one's.
  await ear.forget()
  reply.begin(text)
  // Ten pieces a second, just as fast as they play, so no reserve builds up that could hide a late
  // one.
  await atRate(1000 / PIECE_MS, PIECES, (n) => reply.pcm(pieces[n] ?? ''))
  reply.name(text, Float32Array.from(pieces.flatMap((sound) => [...sound])))
  reply.end(text)
  // Polled twice a second, since Playwright would otherwise ask on every animation frame and load
  // the page that is being measured.
  await page.waitForFunction(() => recording.runs.length > 0 && recording.endedAt > recording.beganAt, null, {
    polling: 500,
  })
  const { runs } = await ear.exactly()
  // A lost piece would lower the count and could cancel out a gap elsewhere. With all forty heard,
  // 43 runs mean three breaks.
  assert(runs.length >= PIECES, 'Not every piece was heard')
  return runs.length - PIECES
}

/** Ten characters to a piece, and a tool step every half second. */
function narrate({ cloud }: Stage): Promise<void> {
  // 3 times 4,000 characters are just enough for 1,200 pieces of ten; the last takes 11,990 to
  // 12,000.
  const words = piece(60, 4000).repeat(3)
  cloud.changeAgent(AGENT, { busy: true, startedAt: Date.now() })
  return atRate(WORDS_A_SECOND, SECONDS * WORDS_A_SECOND, (seq) => {
    const about = { agentId: AGENT, seq, at: Date.now() }
    const text = words.slice(10 * seq, 10 * seq + 10)
    cloud.faults.send({ type: FRAME.NARRATION_DELTA, ...about, text })
    if (seq % 10 === 0)
      cloud.faults.send({ type: FRAME.AGENT_TOOL_EVENT, ...about, toolName: 'Read', label: 'Reading' })
  })
}

/** A dashboard a second, in which one of the others begins or ends its work. */
function changeAgents({ cloud }: Stage): Promise<void> {
  // The narrating agent is left out, so that its work is not ended under it. That leaves 39, and
  // from the 40th second on the first of them take a second turn.
  const others = agentsOf(cloud.me).filter(({ agentId }) => agentId !== AGENT)
  return atRate(1, SECONDS, (n) => {
    const agent = others[n % others.length]
    if (agent) cloud.changeAgent(agent.agentId, { busy: !agent.busy, startedAt: Date.now() })
  })
}

/** At a fixed rate, like a person, who does not wait for the page either. */
async function type({ page }: Stage): Promise<void> {
  const line = 'and then please '
  const presses: Promise<void>[] = []
  await atRate(KEYS_A_SECOND, SECONDS * KEYS_A_SECOND, (n) => {
    // Not awaited here: a slow page must not slow the typing down, or its delay would be hidden.
    presses.push(page.keyboard.press(line.charAt(n % line.length)))
  })
  // A press that failed comes to light here, and none is still under way when the composer is
  // read.
  await Promise.all(presses)
}
