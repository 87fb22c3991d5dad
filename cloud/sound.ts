/** There is no speech synthesis here. What the service says aloud is soft tones in the rhythm of the words. */

import { hashOf } from '@/util/marks'
import { flatten } from '@/util/pcm'

export const SPEECH_RATE_HZ = 24_000

/** A pentatonic scale, in which any order of notes is pleasant. */
const SCALE = [1, 9 / 8, 5 / 4, 3 / 2, 5 / 3]
const LOWEST_HZ = 196
const SEC_PER_LETTER = 0.05
const WORDS_MAX = 14
const BREATH_SEC = 0.2
const LOUDNESS = 0.22

/** One note for each word. Every `voice` has a pitch of its own. */
export function hum(sentence: string, voice = ''): Float32Array {
  const pick = (text: string) => SCALE[Number.parseInt(hashOf(text), 36) % SCALE.length] ?? 1
  const words = sentence.trim().split(/\s+/).slice(0, WORDS_MAX)
  const seconds = (word: string) => (Math.min(word.length, 8) + 1) * SEC_PER_LETTER
  const notes = words.map((word) => note(LOWEST_HZ * pick(voice) * pick(word), seconds(word)))
  return flatten([...notes, silence(BREATH_SEC)])
}

export function chime(): Float32Array {
  return flatten([note(784, 0.14), note(1047, 0.22), silence(0.12)])
}

/** 16-bit PCM of any rate, as samples at the rate of speech. */
export function atSpeechRate(pcm: Buffer, rateHz: number): Float32Array {
  const count = Math.floor(pcm.length / 2)
  const sample = (at: number) => pcm.readInt16LE(2 * Math.min(at, count - 1)) / 0x8000
  return Float32Array.from({ length: Math.floor((count * SPEECH_RATE_HZ) / rateHz) }, (_, index) => {
    const at = (index * rateHz) / SPEECH_RATE_HZ
    const before = Math.floor(at)
    return sample(before) + (sample(before + 1) - sample(before)) * (at - before)
  })
}

function silence(sec: number): Float32Array {
  return new Float32Array(Math.round(sec * SPEECH_RATE_HZ))
}

function note(hertz: number, sec: number): Float32Array {
  return silence(sec).map((_, index, { length }) => {
    const phase = (2 * Math.PI * hertz * index) / SPEECH_RATE_HZ
    const swell = Math.sin(Math.PI * (index / length) ** 0.6)
    return LOUDNESS * swell * (Math.sin(phase) + 0.25 * Math.sin(2 * phase))
  })
}
