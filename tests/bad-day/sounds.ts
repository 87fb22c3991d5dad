/** Sound that says whose it is: each voice message has a pitch of its own, each piece of a spoken reply a level. */

import { flatten, VOICE_RATE_HZ } from '@/util/pcm'
import { level } from '../support/output-recorder'

export const PIECE_MS = 200
/** As many as the loudspeaker has levels for. */
const VOICES_MAX = 30
const LOWEST_LEVEL = 5
const WINDOW_SAMPLES = VOICE_RATE_HZ / 20
/** Of full scale. The tones are four times as loud. */
const AUDIBLE = 0.075

export const pitchOf = (voice: number) => 1000 + 100 * voice

/** The voices that can be heard in a recording, for however short a moment. */
export function voicesIn(pcm: Buffer): number[] {
  const windows = Array.from({ length: Math.floor(pcm.length / 2 / WINDOW_SAMPLES) }, (_, at) => at * WINDOW_SAMPLES)
  const voices = Array.from({ length: VOICES_MAX }, (_, voice) => voice)
  return voices.filter((voice) => windows.some((from) => strengthOf(pitchOf(voice), pcm, from) > AUDIBLE))
}

/**
 * The sentences of the answer to a voice: two pieces, and one. Their levels are odd hundredths, so that neighbours
 * which a busy machine lets overlap are taken neither for a third, nor for a piece over itself.
 */
export function answerTo(voice: number): [Float32Array, Float32Array] {
  const lowest = LOWEST_LEVEL + 6 * Math.floor(voice / 2)
  const piece = (at: number) => level(((voice % 2 ? -1 : 1) * (lowest + 2 * at)) / 100, PIECE_MS)
  return [flatten([piece(0), piece(1)]), piece(2)]
}

export const isPieceOverItself = (level: number) => Math.round(Math.abs(level) * 100) % 4 === 2

function strengthOf(hz: number, pcm: Buffer, from: number): number {
  let [cosines, sines] = [0, 0]
  for (let at = 0; at < WINDOW_SAMPLES; at++) {
    const sample = pcm.readInt16LE(2 * (from + at)) / 2 ** 15
    const angle = (2 * Math.PI * hz * at) / VOICE_RATE_HZ
    cosines += sample * Math.cos(angle)
    sines += sample * Math.sin(angle)
  }
  return (2 * Math.hypot(cosines, sines)) / WINDOW_SAMPLES
}
