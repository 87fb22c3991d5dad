import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import speechUrl from '../../tests/support/speech.wav?url'
import { createDetector, type DetectorOptions, loadDetector } from './detector'
import { forgetFiles } from './detector/files'

afterEach(forgetFiles)

/** A detector at a microphone that the test speaks into. */
async function listen(more: Partial<DetectorOptions> = {}) {
  await userEvent.click(document.documentElement)
  const room = new AudioContext()
  const air = new ConstantSourceNode(room, { offset: 0 })
  const mix = new GainNode(room)
  air.connect(mix)
  air.start()
  const buffer = await room.decodeAudioData(await (await fetch(speechUrl)).arrayBuffer())
  const tracks: MediaStreamTrack[] = []
  const events: string[] = []
  const heard = { frames: 0, seconds: 0 }
  const context = new AudioContext()
  const detector = await createDetector({
    context,
    async getStream() {
      const microphone = new MediaStreamAudioDestinationNode(room)
      mix.connect(microphone)
      tracks.push(...microphone.stream.getTracks())
      return microphone.stream
    },
    onFrameProcessed: () => heard.frames++,
    onSpeechStart: () => events.push('start'),
    onVADMisfire: () => events.push('misfire'),
    onSpeechEnd(audio) {
      events.push('end')
      heard.seconds = audio.length / 16_000
    },
    onBroken: (why) => events.push(`broken ${why}`),
    ...more,
  })
  onTestFinished(async () => {
    detector.destroy()
    await room.close()
  })
  function speak(): void {
    const source = new AudioBufferSourceNode(room, { buffer })
    source.connect(mix)
    source.start()
  }
  const microphones = () => tracks.map(({ readyState }) => readyState)
  return { detector, context, tracks, microphones, events, heard, speak, spokenSec: buffer.duration }
}

test('after a pause it takes a new microphone, and hands over a sentence whole', async () => {
  const { detector, microphones, events, heard, speak, spokenSec } = await listen()
  await expect.poll(() => heard.frames).toBeGreaterThan(0)
  detector.pause()
  const framesAtPause = heard.frames
  await detector.start()
  expect([heard.frames, microphones()]).toEqual([framesAtPause, ['ended', 'live']])

  speak()
  await expect.poll(() => events).toEqual(['start', 'end'])
  expect(heard.seconds).toBeGreaterThan(spokenSec)
})

test('a microphone that arrives after the pause is closed at once', async () => {
  const { detector, microphones } = await listen()
  detector.pause()
  const starting = detector.start()
  detector.pause()
  await starting
  expect(microphones()).toEqual(['ended', 'ended'])
})

test.each(['track', 'context'])('it says once that it lost its %s, and leaves nothing open', async (what) => {
  const { context, tracks, microphones, events } = await listen()
  if (what === 'track') tracks[0]?.dispatchEvent(new Event('ended'))
  else await context.close()
  await expect.poll(() => [events, microphones(), context.state]).toEqual([[`broken ${what}`], ['ended'], 'closed'])
})

test('a worker that dies is told once, and leaves nothing open', async () => {
  const posting = vi.spyOn(Worker.prototype, 'postMessage')
  const { context, microphones, events } = await listen()
  const pageError = vi.fn()
  addEventListener('error', pageError, { once: true })
  // What it takes for a frame is none, and it throws.
  const [worker] = posting.mock.contexts
  const { port1, port2 } = new MessageChannel()
  if (worker instanceof Worker) worker.postMessage(null, [port2, new MessageChannel().port1])
  port1.postMessage(null)
  await expect.poll(() => [events, microphones(), context.state]).toEqual([['broken worker'], ['ended'], 'closed'])
  expect(pageError).not.toHaveBeenCalled()
})

test('a refused microphone is the reason given', async () => {
  await expect(listen({ getStream: () => Promise.reject(new Error('refused')) })).rejects.toThrow('refused')
})

test('files that are missing, or are something else, fail this start and not the next', async () => {
  const realFetch = fetch
  const answering = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response('', { status: 404 }))
  await expect(loadDetector()).rejects.toThrow('404')

  answering.mockImplementation(async (url) => (String(url).endsWith('.bin') ? new Response('<html>') : realFetch(url)))
  await expect(listen()).rejects.toThrow('VAD library not loaded')

  answering.mockRestore()
  const progress = vi.fn()
  await loadDetector(progress)
  expect(progress).toHaveBeenCalled()
  await listen()
})
