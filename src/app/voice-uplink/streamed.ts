/** A voice message of a call, which goes out while it is being spoken. When that fails, it turns red at once. */

import { reportClientError } from '@/net/client-error'
import { connAccepted, thisConn } from '@/net/conn-epoch'
import { outboxHold } from '@/net/outbox'
import { sendBinary, wsSend } from '@/net/ws'
import { type CallStream, createCallStream } from '@/util/call-stream'
import { watchIdentity } from '@/util/identity'
import { messageOf } from '@/util/read'
import type { ClosedGroup } from '@/util/speech-onset'
import { noteGroupBrain, sendGroupEnd } from '@/util/voice-group-end'
import { FRAME } from '@/wire/frames'
import { blockIfSessionResetPending } from '../text-send'
import { deps, giveWayToOutbox, healTransportForVoice, type SendResult, voiceChain } from './line'
import {
  drawVoice,
  factsOfNow,
  holdInOutbox,
  isWanted,
  keepSound,
  pendingUserVoice,
  removeVoice,
  startFrameOf,
} from './messages'
import { retryVoiceSend } from './recorded'
import { failVoiceSend, watchVoice } from './watch'

/** After this long the cloud takes a group for complete by itself. */
const GROUP_PATIENCE_MS = 30_000

export interface ContinuousVoice extends Pick<CallStream, 'frame' | 'cancel'> {
  /** `audio` is the segment as it is kept for playing and for a retry. True when the message went out whole. */
  finish(audio: Float32Array): Promise<boolean>
}

export function beginContinuousVoice(utteranceGroupId: string): ContinuousVoice {
  const message = drawVoice(factsOfNow(), retryVoiceSend)
  const { cmid, brain, ride, sentAt } = message
  const result: SendResult = { r1: false, r2: false, r3: false }
  /** The connection that it began on. The cloud cannot join two halves from two. */
  let connection: object | undefined

  const stream = createCallStream({
    queue: voiceChain,
    async ready() {
      await ride?.ready
      if (ride?.stale || !isWanted(message) || (await healTransportForVoice()) !== 'ok' || !deps.mayLeave()) return
      await giveWayToOutbox(sentAt)
      connection = thisConn()
    },
    current: () => connection === thisConn() && isWanted(message) && !blockIfSessionResetPending(brain),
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
  message.inCall = true
  pendingUserVoice.add(message)

  return {
    frame: stream.frame,
    cancel() {
      stream.cancel()
      removeVoice(message)
    },
    async finish(audio) {
      keepSound(message, audio)
      // A dead line takes it as well. Should the page end before that shows, it is there as not sent.
      holdInOutbox(message)
      const sent = await stream.finish()
      if (!isWanted(message)) return sent
      message.inCall = undefined
      if (sent) {
        watchVoice(message, result)
        outboxHold(cmid)
      } else failVoiceSend(message, ride?.stale ? undefined : 'voice_send_fail', result)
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
