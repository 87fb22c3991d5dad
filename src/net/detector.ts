/**
 * The voice detector: listens to a microphone, and tells frame by frame whether somebody speaks.
 * Microphone → worklet (frames of 32 ms at 16 kHz) → worker (model and segments) → the callbacks below.
 */

import { t } from '@/i18n'
import type { Heard } from '@/util/segmenter'
import { within } from '@/util/wait'
import { reportClientError } from './client-error'
import { forgetFiles, loadDetector } from './detector/files'
import { PROCESSOR } from './detector/names'

export { loadDetector }

export interface DetectorOptions {
  /** One that was made inside the user's tap. It becomes the detector's own, and is closed with it. */
  context?: AudioContext
  /** Asked at the start, and again at each start after a pause. */
  getStream(): Promise<MediaStream>
  /** Comes before the event that the same frame causes. The frame may be kept. */
  onFrameProcessed(probability: { isSpeech: number }, frame: Float32Array): void
  onSpeechStart(): void
  /** The segment held too little speech. */
  onVADMisfire(): void
  onSpeechEnd(audio: Float32Array): unknown
  /** It hears no more, and has destroyed itself. */
  onBroken(why: 'context' | 'worker' | 'track'): void
}

export interface Detector {
  start(): Promise<void>
  /** Turns the microphone off. The segment in progress and the frames on their way are dropped without a word. */
  pause(): void
  destroy(): void
}

/** One stretch of listening. Aborting it undoes all that it has set up so far. */
interface Stretch {
  ended: AbortController
  begun: Promise<void>
}

/** A change of headset halts the context for a moment; one that stays halted for this long has failed. */
const RESUME_MS = 4000

/** Listens once it resolves. When it rejects, nothing is left open. */
export async function createDetector(options: DetectorOptions): Promise<Detector> {
  const files = await loadDetector()
  const worker = new Worker(files.worker)
  const context = options.context ?? new AudioContext()
  const parts = Promise.all([startWorklet(context, files.worklet), startWorker(worker, files.weights)])
  let stretch: Stretch | undefined
  let destroyed = false

  function start(): Promise<void> {
    if (destroyed) return Promise.resolve()
    if (stretch) return stretch.begun
    const ended = new AbortController()
    const begun = listen(ended.signal).catch((error: unknown) => {
      if (ended.signal.aborted) return
      pause()
      throw error
    })
    stretch = { ended, begun }
    return begun
  }

  async function listen(ended: AbortSignal): Promise<void> {
    const [stream, [framer]] = await Promise.all([openMicrophone(ended), parts])
    if (!(await runs(context))) throw new Error('The audio context does not run')
    if (ended.aborted) return

    const frames = new MessageChannel()
    const verdicts = new MessageChannel()
    framer.port.postMessage(null, [frames.port1])
    worker.postMessage(null, [frames.port2, verdicts.port1])
    verdicts.port2.onmessage = ({ data }: MessageEvent<Heard>) => deliver(data, ended)
    const source = context.createMediaStreamSource(stream)
    source.connect(framer)
    ended.addEventListener('abort', () => {
      source.disconnect()
      verdicts.port2.close()
    })

    const whileListening = { signal: ended }
    const checkContext = async () => (await runs(context)) || ended.aborted || breakDown('context')
    context.addEventListener('statechange', () => void checkContext(), whileListening)
    for (const track of stream.getTracks()) {
      if (track.readyState === 'ended') throw new Error('The microphone is gone')
      track.addEventListener('ended', () => breakDown('track'), whileListening)
    }
  }

  async function openMicrophone(ended: AbortSignal): Promise<MediaStream> {
    const stream = await options.getStream()
    const close = () => {
      for (const track of stream.getTracks()) track.stop()
    }
    if (ended.aborted) close()
    else ended.addEventListener('abort', close)
    return stream
  }

  function deliver(heard: Heard, ended: AbortSignal): void {
    if (!ended.aborted) options.onFrameProcessed(heard, heard.frame)
    if (ended.aborted) return
    if (heard.event === 'start') options.onSpeechStart()
    else if (heard.event === 'misfire') options.onVADMisfire()
    else if (heard.event === 'end') options.onSpeechEnd(heard.audio)
  }

  function pause(): void {
    stretch?.ended.abort()
    stretch = undefined
  }

  function destroy(): void {
    if (destroyed) return
    destroyed = true
    pause()
    worker.terminate()
    if (context.state !== 'closed') context.close().catch((error) => console.warn('[detector]', error))
  }

  function breakDown(why: 'context' | 'worker' | 'track'): void {
    if (destroyed) return
    destroy()
    options.onBroken(why)
  }

  try {
    await start()
  } catch (error) {
    destroy()
    throw error
  }
  const [framer] = await parts
  framer.onprocessorerror = () => breakDown('context')
  worker.onerror = (event) => {
    // Left alone it would reach the page's error bar as well.
    event.preventDefault()
    reportClientError('vad_worker_error', { message: event.message })
    breakDown('worker')
  }
  return { start, pause, destroy }
}

async function startWorklet(context: AudioContext, script: string): Promise<AudioWorkletNode> {
  await context.audioWorklet.addModule(script).catch(() => Promise.reject(unusableFiles()))
  const framer = new AudioWorkletNode(context, PROCESSOR, { channelCount: 1, channelCountMode: 'explicit' })
  // It puts out silence; but not every browser runs a node that leads nowhere.
  framer.connect(context.destination)
  return framer
}

function startWorker(worker: Worker, weights: Blob): Promise<unknown> {
  return new Promise((ready, fail) => {
    worker.onmessage = ready
    worker.onerror = (event) => {
      event.preventDefault()
      fail(unusableFiles())
    }
    weights.arrayBuffer().then((bytes) => worker.postMessage(bytes, [bytes]), fail)
  })
}

function unusableFiles(): Error {
  forgetFiles()
  return new Error(t('vad.lib_fail'))
}

async function runs(context: AudioContext): Promise<boolean> {
  const isRunning = () => context.state === 'running'
  return isRunning() || within(RESUME_MS, context.resume().then(isRunning, isRunning), false)
}
