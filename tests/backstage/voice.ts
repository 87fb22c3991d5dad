/** Voice messages without a microphone, so that a journey can hold the page's clock and the order of things. */

import { beginContinuousVoice, type ContinuousVoice, closeContinuousGroup, pushVoiceInput } from '@/app/voice-uplink'
import { getRecording } from '@/net/outbox/recordings'
import { asList, asRecord, asText, parseJson } from '@/util/read'
import { createTurnGroup } from '@/util/speech-onset'

let pitchHz = 250
const hum = (seconds: number) =>
  new Float32Array(seconds * 16_000).map((_, i) => 0.3 * Math.sin((2 * Math.PI * pitchHz * i) / 16_000))

const group = createTurnGroup(() => `g_${crypto.randomUUID()}`)
let upload: ContinuousVoice | undefined

/** As at the release of the hold key. Does not wait for the message to go. */
export function record(seconds: number): void {
  void pushVoiceInput(hum(seconds))
}

export function recordSilence(): void {
  void pushVoiceInput(new Float32Array(16_000))
}

/** As when a call hears a sentence begin; its first second is spoken. */
export function beginSentence(hz = pitchHz): void {
  pitchHz = hz
  upload = beginContinuousVoice(group.stamp())
  upload.frame(hum(1))
}

/** The pause that ends the turn. */
export function fallSilent(): void {
  closeContinuousGroup(group.reset())
}

/** Its second second. After the `last` sentence comes the silence. */
export async function endSentence(last = true): Promise<boolean | undefined> {
  upload?.frame(hum(1))
  const sent = upload?.finish(hum(2))
  if (last) fallSilent()
  return sent
}

/** How many of the outbox's recordings would outlive a reload. */
export async function countOnDisk(): Promise<number> {
  const { entries } = asRecord(parseJson(localStorage.getItem('ew_outbox_v1')))
  const recordings = await Promise.all(asList(entries).map((entry) => getRecording(asText(asRecord(entry).cmid))))
  return recordings.filter(Boolean).length
}
