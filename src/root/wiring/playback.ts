/** The page's audio context, spoken replies, and the sound of voice messages. */

import { callUnderWay, pttRecording } from '@/app/call-state'
import { getMicStream, stopTracks } from '@/app/mic'
import { NA } from '@/app/platform'
import { initPlayback } from '@/app/playback'
import { initVoiceReport } from '@/net/voice-report'
import { getCtx, initAudioContext, toneCtx } from '@/ui/audio-context'
import { initSfx } from '@/ui/sfx'
import { releaseMic } from '../audio'
import { work } from '../blocks'
import { ensureSession } from '../connection'
import { NCI, NVC } from '../shell'

export {
  aiIsSpeaking,
  ccBubbles,
  coveredByLive,
  forgetReusedTurn,
  frames,
  leaveChatStop,
  leaveThread,
  liveBusy,
  playerBusy,
  playUnreadChain,
  stopPlayback,
} from '@/app/playback'
export { resumeWebAudioForOwner } from '@/ui/audio-context'
export { pauseSilencer } from '@/ui/silencer'

export function wire(): void {
  initAudioContext({ nativeOwns: () => NVC.owns(), micInUse: () => callUnderWay() || pttRecording, touchMic })
  initSfx(toneCtx)
  initVoiceReport(getCtx)
  initPlayback({ ensureSession, liveSayReply: (...reply) => work.now?.liveSayReply(...reply), NA, NCI, NVC })
}

async function touchMic(): Promise<void> {
  await releaseMic(false)
  stopTracks(await getMicStream())
}
