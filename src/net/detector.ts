/**
 * The voice detector: listens to a microphone, and tells frame by frame whether somebody speaks.
 * Microphone → worklet (frames of 32 ms at 16 kHz) → worker (model and segments) → the callbacks below.
 */

import { asRecord } from '@/util/read'
import type { Heard } from '@/util/segmenter'
import { sleep, within } from '@/util/wait'
import { closeEar, type Ear, type EarParts, partsOf, restEar, wakeEar } from './detector/ear'
import { loadDetector } from './detector/files'

export { loadDetector }

export interface DetectorOptions {
  /** Asked at each start. */
  getStream(): Promise<MediaStream>
  /** Comes before the event that the same frame causes. The frame may be kept. */
  onFrameProcessed(probability: { isSpeech: number }, frame: Float32Array): void
  onSpeechStart(): void
  /** The segment held too little speech. */
  onVADMisfire(): void
  onSpeechEnd(): unknown
  /** By its own key or by the system's. Told of each microphone, and at every change. */
  onMute(muted: boolean): void
  /** It hears no more, and has destroyed itself. */
  onBroken(why: 'context' | 'worker' | 'track', error?: unknown): void
}

export interface Detector {
  /** Listens once it resolves, unless it was paused meanwhile. When it rejects, the microphone is off. */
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

/** A change of headset halts the sound for a moment; what stays halted for this long has failed. */
const RESUME_MS = 4000
/** The system needs as much of that time to turn to another microphone. */
const NEXT_MIC_MS = 500

/** Call it inside the user's tap: only there does an iPhone let audio begin. */
export function createDetector(options: DetectorOptions): Detector {
  let ear = takeEar()
  let stretch: Stretch | undefined
  let destroyed = false

  function start(): Promise<void> {
    if (destroyed) return Promise.resolve()
    if (stretch) return stretch.begun
    // A phone may have taken the last one between two holds of the same call.
    ear = takeEar()
    const ended = new AbortController()
    const calledOff = new Promise<void>((end) => ended.signal.addEventListener('abort', () => end()))
    // Parts that are closed while they start may never answer.
    const begun = Promise.race([listen(ended.signal), calledOff]).catch((error: unknown) => {
      if (ended.signal.aborted) return
      pause()
      throw error
    })
    stretch = { ended, begun }
    return begun
  }

  async function listen(ended: AbortSignal): Promise<void> {
    const [stream, parts] = await Promise.all([openMicrophone(ended), partsOf(ear)])
    if (ended.aborted) return
    try {
      if (!(await runs(ear.context))) throw new Error('The audio context does not run')
      if (!ended.aborted) connect(stream, parts, ended)
    } catch (error) {
      // It may be made for a device that was changed since: not every engine joins two rates (Firefox bug 1674892).
      if (!ended.aborted) closeEar(ear)
      throw error
    }
  }

  function connect(stream: MediaStream, [framer, worker]: EarParts, ended: AbortSignal): void {
    const frames = new MessageChannel()
    const verdicts = new MessageChannel()
    framer.port.postMessage(null, [frames.port1])
    worker.postMessage(null, [frames.port2, verdicts.port1])
    verdicts.port2.onmessage = ({ data }: MessageEvent<Heard>) => deliver(data, ended)
    ended.addEventListener('abort', () => {
      framer.port.postMessage(null)
      verdicts.port2.close()
    })
    const { context } = ear
    const checkContext = async () => (await runs(context)) || ended.aborted || breakDown('context')
    context.addEventListener('statechange', () => void checkContext(), { signal: ended })
    plugIn(stream, framer, ended)
  }

  function plugIn(stream: MediaStream, framer: AudioWorkletNode, ended: AbortSignal): void {
    const { context } = ear
    const source = context.createMediaStreamSource(stream)
    source.connect(framer)
    ended.addEventListener('abort', () => source.disconnect())
    for (const track of stream.getTracks()) {
      if (track.readyState === 'ended') throw new Error('The microphone is gone')
      const changeOver = () => {
        track.stop()
        source.disconnect()
        void changeMicrophone(framer, ended)
      }
      track.addEventListener('ended', changeOver, { signal: ended })
      // A mute key leaves the clock running, and the call goes on. A phone call can halt it without another word.
      const checkClock = async () => {
        const mutedAt = context.currentTime
        await sleep(RESUME_MS)
        if (track.muted && context.currentTime === mutedAt && !ended.aborted) breakDown('context')
      }
      track.addEventListener('mute', () => void checkClock(), { signal: ended })
      const tellMute = () => options.onMute(track.muted)
      for (const change of ['mute', 'unmute']) track.addEventListener(change, tellMute, { signal: ended })
      tellMute()
    }
  }

  /** A headset that goes away leaves others behind. The sentence in progress continues with the next microphone. */
  async function changeMicrophone(framer: AudioWorkletNode, ended: AbortSignal): Promise<void> {
    for (let waitedMs = 0; !ended.aborted; waitedMs += NEXT_MIC_MS) {
      try {
        const stream = await openMicrophone(ended)
        if (ended.aborted) return
        framer.port.postMessage('new microphone')
        return plugIn(stream, framer, ended)
      } catch (error) {
        // Whoever has just refused it is not asked again.
        const isFinal = waitedMs >= RESUME_MS || asRecord(error).name === 'NotAllowedError'
        if (isFinal && !ended.aborted) return breakDown('track', error)
      }
      await sleep(NEXT_MIC_MS)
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
    else if (heard.event === 'end') options.onSpeechEnd()
  }

  function pause(): void {
    stretch?.ended.abort()
    stretch = undefined
  }

  function destroy(): void {
    destroyed = true
    pause()
    // Unless a later call has it.
    if (ear.onBroken === breakDown) restEar(ear)
  }

  function breakDown(why: 'context' | 'worker' | 'track', error?: unknown): void {
    if (destroyed) return
    destroy()
    if (why !== 'track') closeEar(ear)
    options.onBroken(why, error)
  }

  function takeEar(): Ear {
    return Object.assign(wakeEar(), { onBroken: breakDown })
  }

  return { start, pause, destroy }
}

async function runs(context: AudioContext): Promise<boolean> {
  const isRunning = () => context.state === 'running'
  return isRunning() || within(RESUME_MS, context.resume().then(isRunning, isRunning), false)
}
