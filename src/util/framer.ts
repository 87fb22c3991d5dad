/** Turns a microphone's blocks, at whatever rate it has, into the detector's frames at 16 kHz. */

import { VOICE_RATE_HZ } from './pcm'
import { FRAME_SAMPLES } from './speech-model'

/** Each new sample is the mean over its stretch of time; an old sample on a border is shared between two. */
export function createFramer(rateHz: number, onFrame: (frame: Float32Array<ArrayBuffer>) => void) {
  let frame = new Float32Array(FRAME_SAMPLES)
  let filled = 0
  let sum = 0
  // Time is counted so that both lengths are whole: an old sample lasts 16,000 ticks, a new one `rateHz`.
  let ticksMissing = rateHz

  function put(sample: number): void {
    frame[filled++] = sample
    if (filled < FRAME_SAMPLES) return
    onFrame(frame)
    frame = new Float32Array(FRAME_SAMPLES)
    filled = 0
  }

  return (block: Float32Array): void => {
    for (const sample of block) {
      let ticks = VOICE_RATE_HZ
      while (ticks >= ticksMissing) {
        put((sum + sample * ticksMissing) / rateHz)
        ticks -= ticksMissing
        ticksMissing = rateHz
        sum = 0
      }
      sum += sample * ticks
      ticksMissing -= ticks
    }
  }
}
