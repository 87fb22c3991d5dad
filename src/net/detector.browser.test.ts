/*
 * Runs the detector with its real worklet, worker and model against a microphone made of Web Audio
 * nodes. `listen` builds that room, starts a detector and returns handles to speak, to break
 * things and to look at the outcome. Verdicts come back from the worker in their own time, so the
 * tests poll for them. The ear and the files are state of their modules and outlive a detector;
 * several tests depend on that, and the clean-up after each test ends it.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import speechUrl from '../../tests/support/speech.wav?url'
import { createDetector, type DetectorOptions, loadDetector } from './detector'
import { closeEar, wakeEar } from './detector/ear'
import { forgetFiles } from './detector/files'

afterEach(() => {
  closeEar(wakeEar())
  forgetFiles()
})

/** A detector at a microphone that the test speaks into. */
async function listen(more: Partial<DetectorOptions> = {}) {
  // Browsers may keep an audio context suspended until the user has touched the page.
  await userEvent.click(document.documentElement)
  const room = new AudioContext()
  // An endless silence, so that frames arrive also while nobody speaks.
  const air = new ConstantSourceNode(room, { offset: 0 })
  const mix = new GainNode(room)
  air.connect(mix)
  air.start()
  const buffer = await room.decodeAudioData(await (await fetch(speechUrl)).arrayBuffer())
  const tracks: MediaStreamTrack[] = []
  const events: string[] = []
  const heard = { frames: 0, refused: false, muted: false }
  // The ear is shared, so this is the context that `createDetector` takes a moment later.
  const { context } = wakeEar()
  const detector = createDetector({
    async getStream() {
      if (heard.refused) throw new DOMException('', 'NotAllowedError')
      // A new node for each request gives each microphone tracks of its own: stopping one leaves
      // the next alive, and `mix` feeds them all.
      const microphone = new MediaStreamAudioDestinationNode(room)
      mix.connect(microphone)
      tracks.push(...microphone.stream.getTracks())
      return microphone.stream
    },
    onFrameProcessed: () => heard.frames++,
    onSpeechStart: () => events.push('start'),
    onVADMisfire: () => events.push('misfire'),
    onSpeechEnd: () => events.push('end'),
    onMute(muted) {
      heard.muted = muted
    },
    onBroken: (why) => events.push(`broken ${why}`),
    ...more,
  })
  onTestFinished(async () => {
    detector.destroy()
    await room.close()
  })
  // The clean-up is registered before this, because `start` may reject.
  await detector.start()
  function speak({ gain = 1, loop = false } = {}): void {
    const source = new AudioBufferSourceNode(room, { buffer, loop })
    source.connect(new GainNode(room, { gain })).connect(mix)
    source.start()
  }
  const microphones = () => tracks.map(({ readyState }) => readyState)
  return { detector, context, tracks, microphones, events, heard, speak }
}

/**
 * The refusal rejects `start` without waiting for the parts. `destroy` may therefore find them
 * half started and close the ear, or find them ready and put it to sleep.
 */
async function startInVain(): Promise<void> {
  const nothing = () => {}
  const detector = createDetector({
    async getStream() {
      // On a busy page the refusal is there before the news that the context runs.
      for (const end = Date.now() + 100; Date.now() < end; );
      throw new Error('refused')
    },
    ...{ onFrameProcessed: nothing, onSpeechStart: nothing, onVADMisfire: nothing, onSpeechEnd: nothing },
    ...{ onMute: nothing, onBroken: nothing },
  })
  await expect(detector.start()).rejects.toThrow('refused')
  detector.destroy()
}

test('after a pause it takes a new microphone, and hears the next sentence', async () => {
  const { detector, microphones, events, heard, speak } = await listen()
  await expect.poll(() => heard.frames).toBeGreaterThan(0)
  detector.pause()
  const framesAtPause = heard.frames
  await detector.start()
  // `start` resolves when the parts are connected, before a new frame has made its way through the
  // worker. A higher count here would be a late frame from before the pause.
  expect([heard.frames, microphones()]).toEqual([framesAtPause, ['ended', 'live']])

  speak()
  await expect.poll(() => events).toEqual(['start', 'end'])
})

test('a sentence ends although a television goes on talking', async () => {
  const { events, speak } = await listen()
  // The loop runs at 0.16 / 2 = 8 % of the speaker's level and does not stop, so the end cannot
  // come from silence.
  speak({ gain: 2 })
  speak({ gain: 0.16, loop: true })
  await expect.poll(() => events).toEqual(['start', 'end'])
})

test('all calls share one context and one worker, which sleep in between', async () => {
  const posting = vi.spyOn(Worker.prototype, 'postMessage')
  const first = await listen()
  first.detector.destroy()
  await expect.poll(() => first.context.state).toBe('suspended')

  // This detector puts its own `onBroken` on the shared ear. By that the second `destroy` of the
  // first one sees that the ear is no longer its own, and leaves it awake.
  const second = await listen()
  // A late word from the first call changes nothing.
  first.detector.destroy()
  second.speak()
  await expect.poll(() => second.events).toEqual(['start', 'end'])
  // The spy notes the object of each call, so a set of size 1 means that one worker got all the
  // messages.
  expect([second.context === first.context, new Set(posting.mock.contexts).size]).toEqual([true, 1])
})

test('a refused microphone does not leave the next call deaf', async () => {
  const first = await listen()
  first.detector.destroy()
  await expect.poll(() => first.context.state).toBe('suspended')
  // The parts are ready by now, so the ear is kept. Its suspend has to wait for the resume that
  // this start asked for, or the context would stand still for the next call.
  await startInVain()
  const { heard } = await listen()
  await expect.poll(() => heard.frames).toBeGreaterThan(0)
})

test('a context that is lost between two holds is replaced for the next', async () => {
  const { detector, context, heard, events } = await listen()
  detector.pause()
  // The pause has removed the listener for state changes, so nobody is told. The next start finds
  // the state "closed" and makes a new ear.
  await context.close()
  const before = heard.frames
  await detector.start()
  await expect.poll(() => heard.frames).toBeGreaterThan(before)
  expect(events).toEqual([])
})

test('a start that got stuck, or a context that the phone has taken, does not take the next call along', async () => {
  // A worker's first message carries the weights. With that swallowed it does not answer, the ear
  // does not become ready, and `destroy` closes it instead of letting it sleep.
  vi.spyOn(Worker.prototype, 'postMessage').mockImplementationOnce(() => {})
  await startInVain()
  for (const _ of ['after the stuck one', 'after the interrupted one']) {
    const { context, heard } = await listen()
    await expect.poll(() => heard.frames).toBeGreaterThan(0)
    // An own property hides the real state, so the next `wakeEar` sees neither "running" nor
    // "suspended" and replaces the ear.
    Object.defineProperty(context, 'state', { value: 'interrupted' })
  }
})

test('a muted microphone is kept for as long as the clock runs', async () => {
  const { context, tracks, events, heard, microphones } = await listen()
  const mute = () => {
    Object.defineProperty(tracks[0], 'muted', { value: true, configurable: true })
    tracks[0]?.dispatchEvent(new Event('mute'))
  }
  await expect.poll(() => heard.frames).toBeGreaterThan(0)
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  mute()
  // The detector compares the audio clock at the mute with the one 4000 ms later. A further frame
  // proves that the clock has moved before the fake timers jump; otherwise both readings could be
  // equal and count as a halt.
  const before = heard.frames
  await expect.poll(() => heard.frames).toBeGreaterThan(before)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([events, heard.muted]).toEqual([[], true])

  // As during a phone call.
  Object.defineProperty(context, 'currentTime', { value: 1 })
  // Now both readings are 1 and the track is still muted, which is what a halted clock looks like.
  mute()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([events, microphones()]).toEqual([['broken context'], ['ended']])
})

test('a microphone that goes away is replaced, in the middle of a sentence too', async () => {
  const { tracks, microphones, events, speak } = await listen()
  speak()
  // A busy machine may look only when the sentence is over.
  await expect.poll(() => events[0]).toBe('start')
  // Stopping a track from a script fires no event, so the test sends the one that a lost device
  // would cause.
  tracks[0]?.dispatchEvent(new Event('ended'))
  await expect.poll(microphones).toEqual(['ended', 'live'])
  // One start and one end: the framer and the worker stay connected, and only the source before
  // them changes.
  await expect.poll(() => events).toEqual(['start', 'end'])
})

test('a microphone that arrives after the pause is closed at once', async () => {
  const { detector, microphones } = await listen()
  detector.pause()
  const starting = detector.start()
  // The stream has been asked for but not yet handed over. It is stopped on arrival, and `start`
  // resolves instead of rejecting, because the abort settles it.
  detector.pause()
  await starting
  expect(microphones()).toEqual(['ended', 'ended'])
})

test.each([
  ['track', 'suspended'],
  ['context', 'closed'],
])('it says once that it lost its %s, and leaves nothing open', async (what, state) => {
  const { context, tracks, microphones, events, heard } = await listen()
  // A NotAllowedError is final, so the lost track is reported without further attempts. The ear is
  // then only put to rest, whereas a lost context closes it.
  heard.refused = true
  if (what === 'track') tracks[0]?.dispatchEvent(new Event('ended'))
  else await context.close()
  await expect.poll(() => [events, microphones(), context.state]).toEqual([[`broken ${what}`], ['ended'], state])
})

test('a worker that dies is told once, and leaves nothing open', async () => {
  const posting = vi.spyOn(Worker.prototype, 'postMessage')
  const { context, microphones, events } = await listen()
  const pageError = vi.fn()
  addEventListener('error', pageError, { once: true })
  // What it takes for a frame is none, and it throws.
  const [worker] = posting.mock.contexts
  const { port1, port2 } = new MessageChannel()
  // The same message by which the detector hands over its ports, but here the test holds the far
  // end of the first. What it posts there reaches the worker as a frame.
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

  // Only the weights are wrong, and they come with status 200, so the download succeeds and the
  // worker is what fails. The files must be forgotten at that point too, or the next start would
  // get them again.
  answering.mockImplementation(async (url) => (String(url).endsWith('.bin') ? new Response('<html>') : realFetch(url)))
  await expect(listen()).rejects.toThrow('VAD library not loaded')

  answering.mockRestore()
  const progress = vi.fn()
  // Progress is told when bytes arrive, so a call proves that the files were fetched anew.
  await loadDetector(progress)
  expect(progress).toHaveBeenCalled()
  await listen()
})
