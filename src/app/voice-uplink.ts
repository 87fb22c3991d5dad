/**
 * Turns what the user says into voice messages, and stays with each until the cloud has it. A message is never shown
 * as lost without evidence, and one that was lost always turns red. Behind this door:
 *
 * - `messages`  each message from its bubble's first moment to its transcript
 * - `line`      the one queue that all of them go through, and the wait for the socket
 * - `recorded`  a message that is sent in one piece: held-to-talk, a retry, the outbox's resend
 * - `streamed`  a message that goes out while it is being spoken
 * - `watch`     the wait for an answer, and what a new connection's history says
 * - `answers`   transcript, "no speech" and errors
 */

import { initLine, type VoiceUplinkDeps } from './voice-uplink/line'
import { registerVoiceOutbox } from './voice-uplink/recorded'
import { SAW } from './voice-uplink/watch'

export { failPendingVoiceByErrorFrame, onNoInput, onTranscript } from './voice-uplink/answers'
export { pendingUserVoice, voiceRetrySize } from './voice-uplink/messages'
export { endCallVoices, keepVoiceInput, pushVoiceInput } from './voice-uplink/recorded'
export { beginContinuousVoice, type ContinuousVoice, closeContinuousGroup } from './voice-uplink/streamed'
export { judgeOldLineVoices, noteVoiceAckFrame, settleOldLineVoices } from './voice-uplink/watch'

export function initVoiceUplink(deps: VoiceUplinkDeps): void {
  initLine(deps)
  registerVoiceOutbox()
  document.addEventListener('visibilitychange', () => (document.hidden ? SAW.suspend() : SAW.resume(Date.now())))
}
