/** Turns that the user stopped. What is still on its way for them is dropped, by turn number and never by time. */

import { FRAME } from '@/wire/frames'
import type { DownName, ThreadId, TurnId } from '@/wire/types'
import { rootTurn } from './turn-id'
import { onWipe } from './wipe'

const STOPPED_MAX = 16

/** `reply_end` is not among them: it must still end the turn. */
const STOPPED_TURN_FRAMES: ReadonlySet<DownName> = new Set([
  FRAME.CCTEXT,
  FRAME.VOICE,
  FRAME.VOICE_CHUNK,
  FRAME.VOICE_PCM_BEGIN,
  FRAME.VOICE_PCM,
  FRAME.VOICE_PCM_END,
  FRAME.VOICE_END,
])

let stopped: { thread: ThreadId; root: string }[] = []

/** The next person's turns are counted anew, and none of them was stopped. */
onWipe('turns and delivery ledger', () => {
  stopped = []
})

export function noteStoppedTurns(thread: ThreadId, turns: readonly TurnId[]): void {
  for (const turn of turns) if (!isStopped(thread, turn)) stopped.push({ thread, root: rootTurn(turn) })
  stopped = stopped.slice(-STOPPED_MAX)
}

export function isStopped(thread: ThreadId, turn: TurnId): boolean {
  return stopped.some((it) => it.root === rootTurn(turn) && it.thread === thread)
}

/** Asked before every frame's handler: false for the words and sounds of a stopped turn. */
export function admitReplyFrame(
  frame: { type: DownName; brain?: unknown; turn?: unknown },
  onScreen: ThreadId,
): boolean {
  if (stopped.length === 0) return true
  const turn = String(frame.turn ?? '')
  const thread = String(frame.brain || onScreen)
  // Turn numbers start again when the cloud restarts: this is a new turn under an old number.
  if (frame.type === FRAME.REPLY_START) stopped = stopped.filter((it) => it.root !== turn || it.thread !== thread)
  return !(STOPPED_TURN_FRAMES.has(frame.type) && isStopped(thread, turn))
}
