/** Tells the cloud that a group of utterances is complete, so that it need not guess when the user has finished. */

import { FRAME } from '@/wire/frames'
import type { UpFrame } from '@/wire/types'
import type { ClosedGroup } from './speech-onset'

const CAP = 16

/** Group id → the thread of its first utterance. */
const threads = new Map<string, string>()

/** A group keeps its first thread, wherever the user goes afterwards. */
export function noteGroupBrain(groupId: string, brain = ''): void {
  if (!groupId || threads.has(groupId)) return
  threads.set(groupId, brain)
  const [oldest = ''] = threads.keys()
  if (threads.size > CAP) threads.delete(oldest)
}

/** There is no second attempt: the cloud stops waiting by itself. */
export function sendGroupEnd(closed: ClosedGroup | null | undefined, send: (frame: UpFrame) => boolean): boolean {
  if (!closed?.segs) return false
  const { utteranceGroupId, segs } = closed
  const brain = threads.get(utteranceGroupId)
  threads.delete(utteranceGroupId)
  return send({ type: FRAME.UTTERANCE_GROUP_END, utteranceGroupId, segs, ...(brain && { brain }) })
}
