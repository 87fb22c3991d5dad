/** From a reply's first frame to its first sample, and from the stop key to silence: both read off the output. */

import assert from 'node:assert/strict'
import { sleep } from '@/util/wait'
import { level, recordOutput } from '../../tests/support/output-recorder'
import { spokenReply } from '../../tests/support/voice-frames'
import { figure } from '../figure'
import { atRate, type Stage } from '../stage'

/**
 * Both are wall-clock milliseconds, written by noteCauses and subtracted from the recording's own
 * times, so the two must stay on the same clock.
 */
declare global {
  var causedAt: { frame: number; stop: number }
}

const REPLIES = 6
const PIECE_MS = 100
const PIECES = 50

export const sound = figure({
  rows: {
    cold: { label: "first PCM frame → first sample sounds, a page's first reply", unit: 'ms', atMost: 200 },
    warm: { label: '  … later replies', unit: 'ms', atMost: 200 },
    stop: { label: 'stop key → silence', unit: 'ms', atMost: 30 },
    gaps: { label: 'gaps and clicks in 50 pieces just in time, behind 80 ms tasks', unit: '', atMost: 0 },
  },
  rounds: 3,
  async sample(stage) {
    const { cloud, side, page, device } = stage
    await stage.showChat()
    const ear = await recordOutput(device)
    await page.evaluate(noteCauses)
    if (side === 'floor') await page.evaluate(playBarely)

    const starts: number[] = []
    const stop: number[] = []
    for (let turn = 1; turn <= REPLIES; turn++) {
      const reply = spokenReply(cloud, turn)
      reply.start()
      await sleep(300)
      reply.begin('A reply that is stopped.')
      // Four pieces of a second each go out at two a second, so about two seconds of sound are
      // still waiting when the stop comes.
      await atRate(2, 4, () => reply.pcm(level(0.5, 1000)))
      // After a stop the end is later than the beginning. Waiting for the reverse makes sure that
      // the beginning read next belongs to this reply and not to the one before.
      await page.waitForFunction(() => recording.beganAt > recording.endedAt)
      starts.push(await page.evaluate(() => recording.beganAt - causedAt.frame))
      await page.click(side === 'app' ? '#send[data-mode="stop"]' : 'body')
      await sleep(500)
      assert(!(await ear.sounding()), 'The reply was not stopped')
      stop.push(await page.evaluate(() => recording.endedAt - causedAt.stop))
      cloud.faults.send({ type: 'reply_end', turn, brain: 'assistant' })
    }

    await ear.forget()
    await streamJustInTime(stage)
    const { runs } = await ear.exactly()
    assert(runs.length >= PIECES, 'Not every piece was heard')
    // Neighbouring pieces differ in level, so a clean stream has one run for each piece. 53 runs
    // would be reported as 3.
    return { cold: starts.slice(0, 1), warm: starts.slice(1), stop, gaps: runs.length - PIECES }
  },
})

async function streamJustInTime({ cloud, page }: Stage): Promise<void> {
  await page.evaluate(() => {
    // 470 ms is no multiple of the 100 ms piece, so the blocks begin 70, 40, then 10 ms into a
    // piece and so on. Nothing clears the interval, which is why this part comes last.
    setInterval(() => {
      for (const until = performance.now() + 80; performance.now() < until; );
    }, 470)
  })
  const reply = spokenReply(cloud, REPLIES + 1)
  reply.begin('A reply on a busy page.')
  // The levels go 0.1, 0.2, 0.3, 0.4, 0.5 and begin again, so no piece has the level of the one
  // before it.
  await atRate(1000 / PIECE_MS, PIECES, (n) => reply.pcm(level(0.1 + (n % 5) / 10, PIECE_MS)))
  await sleep(1000)
}

/** Runs in the page. A frame counts from the one that announces it, which was sent in the same instant. */
function noteCauses(): void {
  globalThis.causedAt = { frame: 0, stop: 0 }
  // An event's timestamp is on the clock of performance.now. One handled 30 ms after it happened
  // is dated 30 ms back, so time spent waiting in the queue counts.
  const wallTime = ({ timeStamp }: Event) => Date.now() - (performance.now() - timeStamp)
  probe.socket?.addEventListener('message', (message) => {
    if (String(message.data).includes('voice_pcm_begin')) causedAt.frame = wallTime(message)
  })
  // Capturing on the window comes before the handlers of the elements below, which therefore can't
  // hide the event or delay its time.
  addEventListener('pointerup', (lift) => Object.assign(causedAt, { stop: wallTime(lift) }), true)
}

/** Runs in the page: the least that plays these frames on the audio clock. */
function playBarely(): void {
  const sources = new Set<AudioBufferSourceNode>()
  let context: AudioContext | undefined
  let at = 0
  probe.socket?.addEventListener('message', async ({ data }) => {
    const { b64 } = JSON.parse(data)
    if (!b64) return
    context ??= new AudioContext()
    if (context.state !== 'running') await context.resume()
    const text = atob(b64)
    const buffer = context.createBuffer(1, text.length / 2, 24_000)
    const samples = buffer.getChannelData(0)
    for (let n = 0; n < samples.length; n++)
      samples[n] = (text.charCodeAt(2 * n) + 256 * text.charCodeAt(2 * n + 1)) / 32_768
    const source = new AudioBufferSourceNode(context, { buffer })
    // `at` is where the queued sound ends, in the context's seconds. If that is past or less than
    // 5 ms away, the next piece starts 120 ms from now: at 2.0 s it is set for 2.12. Otherwise it
    // joins on directly.
    if (at < context.currentTime + 0.005) at = context.currentTime + 0.12
    source.connect(context.destination)
    source.start(at)
    at += buffer.duration
    source.stop(at)
    sources.add(source)
  })
  addEventListener('click', () => {
    for (const source of sources) source.stop()
    // With the queue's end at zero, the next reply counts as a fresh start.
    at = 0
  })
}
