/** A voice message of a call, which goes out while it is being spoken. When that fails, it turns red at once. */

import { reportClientError } from '@/net/client-error'
import { connAccepted, thisConn } from '@/net/conn-epoch'
import { sendBinary, wsSend } from '@/net/ws'
import { isStaleCallSegment } from '@/util/call-hangup'
import { type CallStream, createCallStream } from '@/util/call-stream'
import { watchIdentity } from '@/util/identity'
import { messageOf } from '@/util/read'
import type { ClosedGroup } from '@/util/speech-onset'
import { noteGroupBrain, sendGroupEnd } from '@/util/voice-group-end'
import { FRAME } from '@/wire/frames'
import { voiceStartGeneration } from '../call-state'
import { blockIfSessionResetPending } from '../text-send'
import { deps, giveWayToOutbox, healTransportForVoice, type SendResult, voiceChain } from './line'
import { drawVoice, factsOfNow, isOurs, keepSound, pendingUserVoice, removeVoice, startFrameOf } from './messages'
import { retryVoiceSend } from './recorded'
import { failVoiceSend, watchVoice } from './watch'

/** After this long the cloud takes a group for complete by itself. */
const GROUP_PATIENCE_MS = 30_000

export interface ContinuousVoice extends Pick<CallStream, 'frame' | 'cancel'> {
  /** `audio` is the segment as it is kept for playing and for a retry. True when the message went out whole. */
  finish(audio: Float32Array): Promise<boolean>
  outliveCall(): void
}

export function beginContinuousVoice(callGeneration: number, utteranceGroupId: string): ContinuousVoice {
  const message = drawVoice(factsOfNow(), retryVoiceSend)
  const { cmid, brain, ride, sentAt } = message
  const result: SendResult = { r1: false, r2: false, r3: false }
  /** The connection that it began on. The cloud cannot join two halves from two. */
  let connection: object | undefined
  let outlivesCall = false

  const isStale = () => !outlivesCall && isStaleCallSegment(callGeneration, voiceStartGeneration)
  const isWanted = () => isOurs(message) && !ride?.stale && !isStale()
  const stream = createCallStream({
    queue: voiceChain,
    async ready() {
      await ride?.ready
      if (!isWanted() || (await healTransportForVoice()) !== 'ok' || !deps.mayLeave()) return
      await giveWayToOutbox(sentAt)
      connection = thisConn()
    },
    current: () => connection === thisConn() && isWanted() && !blockIfSessionResetPending(brain),
    start() {
      result.r1 = wsSend({ ...startFrameOf(message, sentAt), utteranceGroupId, utteranceGroupEnd: true })
      if (result.r1) noteGroupBrain(utteranceGroupId, brain)
      return result.r1
    },
    binary: (bytes) => (result.r2 = sendBinary(bytes)),
    end: (silence) => (result.r3 = wsSend({ type: FRAME.AUDIO_END, clientMessageId: cmid, ...silence })),
    now: () => performance.now(),
    error: (error) => reportClientError('voice_stream_error', { message: messageOf(error), cmid }),
  })
  message.attempts = 1
  pendingUserVoice.add(message)

  return {
    frame: stream.frame,
    outliveCall() {
      outlivesCall = true
    },
    cancel() {
      stream.cancel()
      removeVoice(message)
    },
    async finish(audio) {
      keepSound(message, audio)
      const sent = await stream.finish()
      if (sent && isOurs(message)) watchVoice(message, result)
      else if (isWanted()) failVoiceSend(message, 'voice_send_fail', result)
      else if (isOurs(message)) removeVoice(message)
      return sent
    },
  }
}

/** The group's end waits behind its segments; then, without holding up the next, for the line. */
export function closeContinuousGroup(closed: ClosedGroup | null | undefined): void {
  if (closed) void voiceChain(() => (connAccepted() ? sendGroupEnd(closed, wsSend) : void endWithNextLine(closed)))
}

async function endWithNextLine(closed: ClosedGroup): Promise<void> {
  const samePerson = watchIdentity()
  if ((await healTransportForVoice(GROUP_PATIENCE_MS)) === 'ok' && samePerson()) sendGroupEnd(closed, wsSend)
}
