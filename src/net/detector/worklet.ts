/** On the audio thread: cuts the microphone into frames, and posts them straight to the worker. */

import { createFramer } from '@/util/framer'
import { PROCESSOR } from './names'

declare const sampleRate: number
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}

const SILENCE = new Float32Array(128)

class MicrophoneFrames extends AudioWorkletProcessor {
  feed?: (block: Float32Array) => void

  constructor() {
    super()
    let way: MessagePort | undefined
    // Each stretch of listening brings its own way to the worker, and begins a new frame. None comes at its end.
    this.port.onmessage = ({ data: isNewMicrophone, ports: [worker] }) => {
      if (isNewMicrophone) return way?.postMessage(new Float32Array())
      way?.close()
      way = worker
      this.feed = worker && createFramer(sampleRate, (frame) => worker.postMessage(frame, [frame.buffer]))
    }
  }

  process(inputs: Float32Array[][]): boolean {
    // Firefox hands over nothing while a microphone is silent, and a sentence ends with its silence.
    this.feed?.(inputs[0]?.[0] ?? SILENCE)
    return true
  }
}

registerProcessor(PROCESSOR, MicrophoneFrames)
