/**
 * Listens at the page's loudspeaker, sample by sample. Send sound of constant levels (`level(0.1, 200)`), and what
 * was heard reads like a list. The short tones are left out, or they would lie over a reply's beginning.
 */

import { SPEECH_RATE_HZ } from '../../cloud/sound'
import type { Device } from './device'

/** A stretch of one level, to two decimals; 0 is a gap. */
export type Run = [level: number, samples: number]

interface Recording {
  rate: number
  /** Without the silence before the first sound and after the last. */
  runs: Run[]
  /** When sound last began and last ended, by the wall clock. */
  beganAt: number
  endedAt: number
  /** While it is set, contexts are suspended and no resume is answered. */
  held?: boolean
  contexts: AudioContext[]
}

declare global {
  var recording: Recording
}

export type Ear = Awaited<ReturnType<typeof recordOutput>>

/** Shorter runs are the ripples that a decoder leaves at the edges of a file. */
const RIPPLE_MS = 20

export function level(value: number, ms: number, rateHz = SPEECH_RATE_HZ): Float32Array {
  return new Float32Array(Math.round((ms * rateHz) / 1000)).fill(value)
}

/** Call it before the page has made its audio context. It holds over reloads. */
export async function recordOutput({ context, page }: Pick<Device, 'context' | 'page'>) {
  await context.addInitScript(installRecorder)
  await page.evaluate(installRecorder)
  const exactly = () => page.evaluate(() => ({ rate: recording.rate, runs: recording.runs }))

  return {
    exactly,
    /** Levels with their lengths in tens of milliseconds, without gaps and ripples. */
    async heard(): Promise<[level: number, ms: number][]> {
      const { rate, runs } = await exactly()
      const inMs = runs.map(([level, samples]): Run => [level, (1000 * samples) / rate])
      return inMs
        .filter(([level, ms]) => level !== 0 && ms > RIPPLE_MS)
        .map(([level, ms]) => [level, Math.round(ms / 10) * 10])
    },
    sounding: () => page.evaluate(() => recording.beganAt > recording.endedAt),
    forget: () => page.evaluate(() => void recording.runs.splice(0)),
    /** As a browser does before the first tap. Gives the operation that allows sound again. */
    async suspend(): Promise<() => Promise<void>> {
      await page.evaluate(holdContexts)
      return () => page.evaluate(() => void Object.assign(recording, { held: false }))
    },
  }
}

/** Runs in the page. */
export function installRecorder(): void {
  globalThis.recording = { rate: 0, runs: [], beganAt: 0, endedAt: 0, contexts: [] }
  const processor = `registerProcessor('ear', class extends AudioWorkletProcessor {
    quietBlocks = 1
    process([[block]]) {
      const sounds = block?.some(Boolean)
      if (sounds) this.port.postMessage({ block, gap: this.quietBlocks * 128, at: Date.now() })
      else if (this.quietBlocks === 0) this.port.postMessage({ at: Date.now() })
      this.quietBlocks = sounds ? 0 : this.quietBlocks + 1
      return true
    }
  })`
  let zeros = 0

  function note({ block, gap = 0, at }: { block?: Float32Array; gap?: number; at: number }): void {
    if (!block) recording.endedAt = Math.max(at, recording.beganAt)
    else if (gap > 0) recording.beganAt = Math.max(at, recording.endedAt + 1)
    zeros += gap
    for (const sample of block ?? []) {
      const value = Math.round(sample * 100) / 100
      const last = recording.runs.at(-1)
      if (value === 0) zeros++
      else if (last?.[0] === value && zeros === 0) last[1]++
      else {
        if (last && zeros > 0) recording.runs.push([0, zeros])
        recording.runs.push([value, 1])
        zeros = 0
      }
    }
  }

  globalThis.AudioContext = class extends AudioContext {
    output = new GainNode(this)
    listening = false
    ready = this.audioWorklet.addModule(URL.createObjectURL(new Blob([processor], { type: 'text/javascript' }))).then(
      () => {
        if (super.state === 'closed') return
        const ear = new AudioWorkletNode(this, 'ear', { channelCount: 1, channelCountMode: 'explicit' })
        ear.port.onmessage = ({ data }) => {
          recording.rate = this.sampleRate
          note(data)
        }
        this.output.connect(ear).connect(super.destination)
        this.listening = true
      },
      () => {},
    )

    constructor(options?: AudioContextOptions) {
      super(options)
      recording.contexts.push(this)
      if (recording.held) void this.suspend()
      Object.defineProperty(this, 'destination', { value: this.output })
    }

    // So that no sample is missed, it runs only once the ear is in place.
    override get state(): AudioContextState {
      return super.state === 'running' && (!this.listening || recording.held) ? 'suspended' : super.state
    }

    override async resume(): Promise<void> {
      await (recording.held ? new Promise(() => {}) : this.ready)
      await super.resume()
    }
  }
  Object.assign(OscillatorNode.prototype, { connect: (to: unknown) => to })
}

/** Runs in the page. */
async function holdContexts(): Promise<void> {
  recording.held = true
  for (const context of recording.contexts) if (context.state !== 'closed') await context.suspend()
}
