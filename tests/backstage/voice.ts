/** Voice messages without a microphone, so that a journey can hold the page's clock and the order of things. */

import { voiceStartGeneration } from '@/app/call-state'
import { beginContinuousVoice, type ContinuousVoice, closeContinuousGroup, pushVoiceInput } from '@/app/voice-uplink'

const hum = (seconds: number) => new Float32Array(seconds * 16_000).map((_, i) => 0.3 * Math.sin(i / 10))

let open: { upload: ContinuousVoice; utteranceGroupId: string } | undefined

/** As at the release of the hold key. Does not wait for the message to go. */
export function record(seconds: number): void {
  void pushVoiceInput(hum(seconds))
}

/** As when a call hears a sentence begin; its first second is spoken. */
export function beginSentence(): void {
  const utteranceGroupId = `g_${crypto.randomUUID()}`
  open = { upload: beginContinuousVoice(voiceStartGeneration, utteranceGroupId), utteranceGroupId }
  open.upload.frame(hum(1))
}

/** Its second second, and the pause that ends its group. */
export async function endSentence(): Promise<boolean | undefined> {
  open?.upload.frame(hum(1))
  const sent = open?.upload.finish(hum(2))
  closeContinuousGroup(open && { utteranceGroupId: open.utteranceGroupId, segs: 1 })
  return sent
}
