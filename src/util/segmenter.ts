/** Cuts what the microphone hears into segments of speech, frame by frame. */

import { createNearVoice, SPEECH_ABOVE, STILL_UP_TO } from './near-voice'
import { VOICE_RATE_HZ } from './pcm'
import { FRAME_SAMPLES, type SpeechModel } from './speech-model'

/** What one frame was, and what it caused. */
export interface Heard {
  /** Of a voice that is only in the room: 0. */
  isSpeech: number
  frame: Float32Array
  /** A segment has begun, or ended. One with too little speech was none. */
  event?: 'start' | 'misfire' | 'end'
}

export { FRAME_SAMPLES }
export const FRAME_MS = (1000 * FRAME_SAMPLES) / VOICE_RATE_HZ
/** Probabilities between this and speech neither prolong a segment nor count towards its end. */
export const QUIET_BELOW = 0.42
export const END_SILENCE_MS = 1200

const framesIn = (ms: number) => Math.floor(ms / FRAME_MS)

const END_SILENCE_FRAMES = framesIn(END_SILENCE_MS)
const MIN_SPEECH_FRAMES = framesIn(400)

/**
 * A model that has listened for long grows slow to notice a voice, and first words are lost. So it forgets after
 * each segment, and after two seconds in which it was sure of hearing nobody.
 */
const FORGET_AFTER_FRAMES = framesIn(2000)

export function createSegmenter(model: SpeechModel): (frame: Float32Array, isNewMicrophone?: boolean) => Heard {
  let nearVoice = createNearVoice()
  /** Above 0 exactly while a segment is in progress. */
  let speechFrames = 0
  let quietFrames = 0
  let stillFrames = 0

  function forget(): void {
    stillFrames = 0
    model.forget()
  }

  function wait(isSpeech: number): void {
    stillFrames = isSpeech <= STILL_UP_TO ? stillFrames + 1 : 0
    if (stillFrames === FORGET_AFTER_FRAMES) forget()
  }

  function finish(): 'misfire' | 'end' {
    const event = speechFrames >= MIN_SPEECH_FRAMES ? 'end' : 'misfire'
    speechFrames = 0
    forget()
    return event
  }

  model.forget()
  return (frame, isNewMicrophone = false) => {
    // It may be a fainter one.
    if (isNewMicrophone) nearVoice = createNearVoice()
    const isSpeech = nearVoice(frame, model.hear(frame), speechFrames > 0)
    if (isSpeech >= SPEECH_ABOVE) {
      quietFrames = 0
      if (++speechFrames === 1) return { isSpeech, frame, event: 'start' }
    } else if (speechFrames === 0) wait(isSpeech)
    else if (isSpeech < QUIET_BELOW && ++quietFrames === END_SILENCE_FRAMES) return { isSpeech, frame, event: finish() }
    return { isSpeech, frame }
  }
}
