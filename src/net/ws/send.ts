/** Every frame leaves the app here. A send answers true only when the frame was really taken. */

import { mayFail } from '@/util/attempt'
import { watchIdentity } from '@/util/identity'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { UpFrame, UpName } from '@/wire/types'
import { noteUserSpoke } from '../resume'
import { clearPendingByo } from './announce'
import { connectIfWanted } from './connect'
import { getBufferedAmount, isOpen, line, listeners } from './line'
import { forgetNativeSends, nativeOutcome, outcomeOf, type SendOutcome } from './native'

const USER_TURN_FRAMES: ReadonlySet<UpName> = new Set([FRAME.TEXT, FRAME.AUDIO_START, FRAME.USER_FILE, FRAME.BARGE_IN])

/** Always false during a native call, whose answer takes time: use `wsSendConfirmed` for what must reach it. */
export function wsSend(frame: UpFrame): boolean {
  if (line.owner !== 'web') return false
  if (USER_TURN_FRAMES.has(frame.type)) noteUserSpoke()
  return write(JSON.stringify(frame))
}

/** For a user's action: says so on the screen when it did not go out. */
export function wsSendUser(frame: UpFrame): boolean {
  const sent = wsSend(frame)
  if (!sent) listeners.sendFailed()
  return sent
}

export function sendBinary(bytes: ArrayBuffer | ArrayBufferView<ArrayBuffer>): boolean {
  return write(bytes)
}

/** Sends through whoever owns the transport. */
export function wsSendOutcome(frame: UpFrame): Promise<SendOutcome> {
  return nativeOutcome(frame) ?? Promise.resolve(outcomeOf(wsSend(frame) ? 'accepted' : 'rejected'))
}

/** True once the transport's owner took the frame for the same person. `quiet` keeps a failure off the screen. */
export async function wsSendConfirmed(frame: UpFrame, { quiet = false } = {}): Promise<boolean> {
  const samePerson = watchIdentity()
  let outcome = await mayFail('send', () => wsSendOutcome(frame))
  if (outcome?.late) outcome = await outcome.late
  if (!samePerson()) return false
  if (outcome?.accepted) return true
  if (!quiet) listeners.sendFailed()
  return false
}

/** Nothing that one person began to send may count, or go out, for the next. */
export function resetTransportIdentity(): void {
  forgetNativeSends()
  clearPendingByo()
}
onWipe('transport', resetTransportIdentity)

function write(data: string | ArrayBuffer | ArrayBufferView<ArrayBuffer>): boolean {
  if (!isOpen()) {
    connectIfWanted()
    return false
  }
  const waiting = getBufferedAmount()
  line.socket?.send(data)
  line.written += getBufferedAmount() - waiting
  return true
}
