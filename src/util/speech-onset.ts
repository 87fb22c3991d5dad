/** Three decisions about the detector's frames: when a sound has become speech, where it ends, and what belongs together. */

import { SPEECH_ABOVE } from './near-voice'

/** A frame whose speech probability reaches this is hot. */
export const ONSET_THRESHOLD = SPEECH_ABOVE
/** A breath can look like speech for 7 frames: no threshold tells them apart, only length does. */
export const ONSET_IDLE_FRAMES = 12
/** Interrupting the assistant takes a little more. */
export const ONSET_SPEAKING_FRAMES = 14
/** Of the silence that ends an utterance, this much is sent. */
export const SENT_TAIL_FRAMES = 21
/** A shorter pause is somebody thinking. */
export const TURN_END_SILENCE_MS = 2500
/** The cloud joins no more than this into one turn. */
const GROUP_SEGMENTS_MAX = 8

export interface ClosedGroup {
  utteranceGroupId: string
  segs: number
}

export type TurnGroup = ReturnType<typeof createTurnGroup>

/** Counts a segment's hot frames, which need not follow each other, and commits it once. */
export function createSpeechOnset() {
  let hotFrames = 0
  let committed = false
  let barge = false

  return {
    frame(probability: number, speaking: boolean): 'commit' | null {
      if (!(probability >= ONSET_THRESHOLD)) return null
      barge ||= speaking
      hotFrames++
      if (committed || hotFrames < (barge ? ONSET_SPEAKING_FRAMES : ONSET_IDLE_FRAMES)) return null
      committed = true
      return 'commit'
    },
    segmentEnd() {
      const verdict = { committed, barge, hotFrames }
      hotFrames = 0
      committed = barge = false
      return verdict
    },
    get hotFrames() {
      return hotFrames
    },
  }
}

/** Gives the segments of one turn one id, and says once when the pause after them has grown too long. */
export function createTurnGroup(newId: () => string) {
  let open: ClosedGroup | null = null
  let inSegment = false
  /** Since the last hot frame of a segment that was sent. Segments that were dropped count as silence. */
  let silenceMs = 0
  /** Since the last hot frame of the segment in progress. */
  let tailMs = 0

  function close(): ClosedGroup | null {
    const closed = open
    open = null
    return closed
  }

  return {
    tick(ms: number, hot: boolean): ClosedGroup | null {
      silenceMs += ms
      tailMs = hot ? 0 : tailMs + ms
      return !inSegment && silenceMs >= TURN_END_SILENCE_MS ? close() : null
    },
    speechStarted(): void {
      if (!inSegment) tailMs = 0
      inSegment = true
    },
    /** The segment ended and was dropped. */
    segmentOver(): void {
      inSegment = false
    },
    /** The segment ended and is being sent. */
    finishStream(): void {
      inSegment = false
      silenceMs = tailMs
    },
    /** Before the next segment: a group that can take no more. */
    takeFull: () => (open && open.segs >= GROUP_SEGMENTS_MAX ? close() : null),
    /** Counts a segment into the open group, or opens one. */
    stamp(): string {
      open ??= { utteranceGroupId: newId(), segs: 0 }
      open.segs++
      return open.utteranceGroupId
    },
    reset(): ClosedGroup | null {
      inSegment = false
      silenceMs = tailMs = 0
      return close()
    },
  }
}
