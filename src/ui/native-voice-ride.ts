/** In a native call the shell records and sends the words. Before each utterance it asks which files go along. */

import type { RideFields, VoiceRide } from '@/app/voice-ride'
import { attempt, mayFail } from '@/util/attempt'
import { asRecord, asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'

/** An older shell lacks either. */
interface RidePlugin {
  voiceRideReply?(reply: { reqId: string } & RideFields): Promise<unknown>
  updateCall?(news: { rideCount: number }): Promise<unknown>
}

export interface NativeVoiceRideDeps {
  plugin(): RidePlugin | undefined
  /** A native call is on. */
  owns(): boolean
  generation(): number
  tray?: HTMLElement
  begin(brain: ThreadId): VoiceRide | null
  staged(): boolean
}

const TAG = 'native-voice-ride'

export function createNativeVoiceRide({ plugin, owns, generation, tray, begin, staged }: NativeVoiceRideDeps) {
  const open = new Map<string, VoiceRide>()
  let lastTold = ''

  /** The shell asks only while it knows of files, and forgets their number with each call. */
  async function syncCount(): Promise<void> {
    const rideCount = Math.max(tray?.querySelectorAll('.attachcell').length ?? 0, Number(staged()))
    const stamp = `${generation()}:${rideCount}`
    if (!owns() || !plugin()?.updateCall || stamp === lastTold) return
    lastTold = stamp
    const told = await mayFail(TAG, () =>
      plugin()
        ?.updateCall?.({ rideCount })
        .then(() => true),
    )
    if (!told) lastTold = ''
  }

  async function onRequest(event: unknown): Promise<void> {
    const reqId = asText(asRecord(event).reqId)
    if (!reqId) return
    const ride = attempt(TAG, () => begin(asText(asRecord(event).brain)))
    void syncCount()
    if (ride) open.set(reqId, ride)
    const fields = await ride?.ready
    const answer = await mayFail(TAG, () => plugin()?.voiceRideReply?.({ reqId, ...fields }))
    if (asRecord(answer).accepted !== true) settle(reqId, false)
  }

  function onConsumed(event: unknown): void {
    const { reqId, sent, reason } = asRecord(event)
    settle(asText(reqId), sent === true && reason === 'reply')
  }

  /** The page cannot retry what the shell recorded, so files that did not go return to the tray. */
  function settle(reqId: string, sent: boolean): void {
    const ride = open.get(reqId)
    open.delete(reqId)
    attempt(TAG, () => (sent ? ride?.settle(true) : ride?.restoreAll()))
  }

  if (tray) new MutationObserver(() => void syncCount()).observe(tray, { childList: true })
  return { onRequest, onConsumed, syncCount, pending: () => open.size }
}
