/** The page's audio context, spoken replies, and the sound of voice messages. */

import { callUnderWay, pttRecording } from '@/app/call-state'
import { getMicStream } from '@/app/mic'
import { ccBubbles, initPlayback, playUnreadChain } from '@/app/playback'
import { local } from '@/net/storage'
import { initVoiceReport } from '@/net/voice-report'
import { getCtx, initAudioContext, toneCtx } from '@/ui/audio-context'
import { initSfx } from '@/ui/sfx'
import { ensureSession } from '../connection'
import { liveSayReply, NA, NCI, NVC, releaseMic } from '../stand-ins'

export {
  aiIsSpeaking,
  forgetLivesOf,
  forgetReusedTurn,
  frames,
  leaveChatStop,
  leaveThread,
  playerBusy,
  stopPlayback,
} from '@/app/playback'
export { resumeWebAudioForOwner } from '@/ui/audio-context'
export { pauseSilencer } from '@/ui/silencer'

export function wire(): void {
  initAudioContext({ nativeOwns: () => NVC.owns(), micInUse: () => callUnderWay() || pttRecording, touchMic })
  initSfx(toneCtx)
  initVoiceReport(getCtx)
  initPlayback({ ensureSession, liveSayReply, NA, NCI, NVC })
  if (local.get('ew_debug') === '1') {
    Object.assign(window, { __ewChain: Object.assign(Reflect.get(window, '__ewChain') ?? {}, { ccBubbles, playUnreadChain }) })
  }
}

async function touchMic(): Promise<void> {
  await releaseMic(false)
  for (const track of (await getMicStream()).getTracks()) track.stop()
}
