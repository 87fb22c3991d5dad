/** What the user says, on its way to the cloud. */

import { initVoiceUplink, onNoInput, onTranscript } from '@/app/voice-uplink'
import { FRAME } from '@/wire/frames'
import type { FrameHandlers } from '@/wire/types'
import { NVC } from '../shell'
import { mayLeave } from './line'
import { MF } from './transcript'

export {
  failPendingVoiceByErrorFrame,
  judgeOldLineVoices,
  noteVoiceAckFrame,
  pendingUserVoice,
  pushVoiceInput,
  settleOldLineVoices,
  voiceRetrySize,
} from '@/app/voice-uplink'

export const frames = {
  [FRAME.STT]: (frame) => onTranscript(frame, MF),
  [FRAME.NOINPUT]: onNoInput,
} satisfies FrameHandlers

export function wire(): void {
  initVoiceUplink({ mayLeave, NVC })
}
