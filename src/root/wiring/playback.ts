/** The page's audio context, spoken replies, and the sound of voice messages. */

import { callUnderWay, pttRecording } from '@/app/call-state'
import { getMicStream, stopTracks } from '@/app/mic'
import { aiIsSpeaking, initPlayback } from '@/app/playback'
import { activeBrain } from '@/net/active-brain'
import { initVoiceReport } from '@/net/voice-report'
import { getCtx, initAudioContext, toneCtx } from '@/ui/audio-context'
import { initSfx } from '@/ui/sfx'
import { pauseSilencer } from '@/ui/silencer'
import { releaseMic } from '../audio'
import { work } from '../blocks'
import { ensureSession } from '../connection'
import { NCI, NVC } from '../shell'
import { replyBooks } from '../state'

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
export { pauseSilencer }

export function wire(): void {
  initAudioContext({
    nativeOwns: () => NVC.owns(),
    micInUse: () => callUnderWay() || pttRecording,
    touchMic,
    voiceDue: () => aiIsSpeaking() || (!document.hidden && activeBrain in replyBooks.replyingByBrain),
    onRest: pauseSilencer,
  })
  initSfx(toneCtx)
  initVoiceReport(getCtx)
  initPlayback({ ensureSession, liveSayReply: (...reply) => work.now?.liveSayReply(...reply), NCI, NVC })
}

async function touchMic(): Promise<void> {
  await releaseMic(false)
  stopTracks(await getMicStream())
}
