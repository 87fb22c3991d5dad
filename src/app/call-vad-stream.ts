/**
 * From the detector's frames to an upload. Nothing shows and nothing is sent while a sound may still be a breath; once
 * it has lasted long enough to be speech, it interrupts the assistant and streams out while the user is still talking.
 */

import { flatten } from '@/util/pcm'
import { FRAME_MS, QUIET_BELOW } from '@/util/segmenter'
import {
  type ClosedGroup,
  createSpeechOnset,
  ONSET_THRESHOLD,
  SENT_TAIL_FRAMES,
  type TurnGroup,
} from '@/util/speech-onset'

interface Upload {
  frame(frame: Float32Array, speechAt?: number): void
  /** True when all of it went out. */
  finish(audio: Float32Array): Promise<boolean>
  cancel(): void
}

export interface VadStreamDeps {
  group: TurnGroup
  /** Whether what the detector hears is for continuous listening, in a call that still runs. */
  allowed(): boolean
  closeGroup(closed: ClosedGroup | null): void
  /** Whether the assistant is audible. */
  speaking(): boolean
  interrupt(): void
  begin(groupId: string): Upload
  listening(): void
  thinking(): void
  /** The upload did not go out. Its bubble says so. */
  failed(): void
}

/** What is kept of the time before a sound, so that no word loses its beginning. */
const PRE_ROLL_FRAMES = 8

export function callVadStream(deps: VadStreamDeps) {
  const { group } = deps
  const onset = createSpeechOnset()
  let upload: Upload | undefined
  let sent: Float32Array[] = []
  /** Not sent, or not yet: the pre-roll before the commit, the rest of a long pause after it. */
  let held: Float32Array[] = []
  let lastSpeechAt: number | undefined
  let quietFrames = 0

  function onFrameProcessed({ isSpeech }: { isSpeech: number }, frame: Float32Array): void {
    if (!deps.allowed()) return
    const voiced = isSpeech >= QUIET_BELOW
    if (voiced) lastSpeechAt = performance.now()
    quietFrames = voiced ? 0 : quietFrames + 1
    const closed = group.tick(FRAME_MS, isSpeech >= ONSET_THRESHOLD)
    deps.closeGroup(closed)

    held.push(frame)
    if (!upload && onset.hotFrames === 0 && held.length > PRE_ROLL_FRAMES) held.shift()
    if (onset.frame(isSpeech, deps.speaking()) === 'commit') {
      deps.interrupt()
      group.speechStarted()
      deps.closeGroup(group.takeFull())
      upload = deps.begin(group.stamp())
      deps.listening()
    }
    if (!upload || quietFrames > SENT_TAIL_FRAMES) return
    for (const waiting of held) upload.frame(waiting, lastSpeechAt)
    sent.push(...held.splice(0))
  }

  function onSpeechStart(): void {
    if (deps.allowed()) group.speechStarted()
  }

  async function onSpeechEnd(): Promise<void> {
    if (!upload || !deps.allowed()) return cancel()
    const finished = finish(upload)
    deps.thinking()
    const delivered = await finished
    // By now the user may be in the middle of the next sentence.
    if (!delivered && !upload && deps.allowed()) deps.failed()
  }

  /** What was said so far is a message of its own, even without a pause. */
  function divide(): void {
    if (upload) void finish(upload)
    else if (quietFrames > 0) clear()
    deps.closeGroup(group.reset())
  }

  function finish(finished: Upload): Promise<boolean> {
    const audio = flatten(sent)
    group.finishStream()
    clear()
    return finished.finish(audio)
  }

  /** Drops the segment in progress without a word. */
  function cancel(): void {
    upload?.cancel()
    group.segmentOver()
    clear()
  }

  function clear(): void {
    onset.segmentEnd()
    upload = lastSpeechAt = undefined
    held = []
    sent = []
    quietFrames = 0
  }

  const streaming = () => upload !== undefined
  return { streaming, onFrameProcessed, onSpeechStart, onVADMisfire: cancel, onSpeechEnd, cancel, divide }
}
