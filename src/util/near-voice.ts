/**
 * Tells whoever speaks to the microphone from the other voices in the room: a television, the next table. Those are
 * fainter than the loudest voice so far. But while nobody speaks to it, the browser turns the microphone up, and ten
 * seconds later the room is 20 dB louder. So a faint voice that comes closer by and by is kept at its distance.
 */

/** How the model's answers are read: from here on somebody speaks … */
export const SPEECH_ABOVE = 0.68
/** … and up to here it is sure of hearing nobody. */
export const STILL_UP_TO = 0.1

/** Levels are in decibels, and a second has 31 frames. What is so much fainter than the loudest begins no sentence … */
const BEGINS_ABOVE = -18
/** … and does not prolong one. */
const GOES_ON_ABOVE = -21
/** A soft syllable counts with the vowel before it. */
const FALL_PER_FRAME = 1
/** People lean back. */
const FADE_PER_FRAME = 0.003

/** A faint voice that comes so close to the bar raises it, frame by frame, up to a limit. */
const CLOSE = 12
const RAISE_PER_FRAME = 0.15
const RAISED_MAX = 16
const LOWER_PER_FRAME = 0.03
/** When somebody speaks at last, the browser turns the microphone down again, though not all the way at once. */
const LEFT_IN_SENTENCE = 0.6

/** After nearly two seconds in which nobody at all was heard, anybody may speak. */
const STILL_FRAMES = 56
/** No open microphone is so quiet. A muted one does not tell whether the other voices are still there. */
const MUTED_BELOW = -70

/** Gives the frame's probability to be speech, which for a faint voice is 0. */
export function createNearVoice() {
  let level = -Infinity
  let loudest = -Infinity
  let raised = 0
  let stillFrames = 0
  let othersSpeak = false

  return (frame: Float32Array, isSpeech: number, inSentence: boolean): number => {
    const loudness = loudnessOf(frame)
    level = Math.max(loudness, level - FALL_PER_FRAME)
    loudest -= FADE_PER_FRAME
    raised = Math.max(0, raised - LOWER_PER_FRAME)
    if (isSpeech > STILL_UP_TO) stillFrames = 0
    else if (!othersSpeak || loudness > MUTED_BELOW) stillFrames++
    if (stillFrames === STILL_FRAMES) {
      loudest = -Infinity
      raised = 0
      othersSpeak = false
    }

    const bar = loudest + (inSentence ? GOES_ON_ABOVE + LEFT_IN_SENTENCE * raised : BEGINS_ABOVE + raised)
    const isVoice = isSpeech >= SPEECH_ABOVE
    if (level >= bar) {
      if (isVoice) loudest = Math.max(loudest, level)
      return isSpeech
    }
    othersSpeak ||= isVoice
    if (isVoice && !inSentence && level > bar - CLOSE) raised = Math.min(RAISED_MAX, raised + RAISE_PER_FRAME)
    return 0
  }
}

function loudnessOf(frame: Float32Array): number {
  let energy = 0
  for (const sample of frame) energy += sample * sample
  return 10 * Math.log10(energy)
}
