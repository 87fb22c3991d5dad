/** The page's audio context, spoken replies, and the sound of voice messages. */

import { callUnderWay, pttRecording } from '@/app/call-state'
import { getMicStream, stopTracks } from '@/app/mic'
import { initPlayback, voiceUnderWay } from '@/app/playback'
import { activeBrain } from '@/net/active-brain'
import { initVoiceReport } from '@/net/voice-report'
import { getCtx, initAudioContext, toneCtx } from '@/ui/audio-context'
import { initSfx } from '@/ui/sfx'
import { pauseSilencer } from '@/ui/silencer'
import { agentIdOf } from '@/util/brain-id'
import type { ThreadId } from '@/wire/types'
import { releaseMic } from '../audio'
import { work } from '../blocks'
import { ensureSession } from '../connection'
import { NCI, NVC } from '../shell'
import { agentStatusMap, replyBooks } from '../state'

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
  replySounds,
  stopPlayback,
  voiceGoesOn,
} from '@/app/playback'
// Noted for each person as they come, also where no reply has been spoken yet.
export { arrivedAt as followDashboard } from '@/net/voice-meta'
export { resumeWebAudioForOwner } from '@/ui/audio-context'
export { pauseSilencer }

export function wire(): void {
  initAudioContext({
    nativeOwns: () => NVC.owns(),
    micInUse: () => callUnderWay() || pttRecording,
    touchMic,
    voiceDue: () => voiceUnderWay() || (!document.hidden && replyDue()),
    onRest: pauseSilencer,
  })
  initSfx(toneCtx)
  initVoiceReport(getCtx)
  const turnsAtWork = (thread: ThreadId) => Object.keys(replyBooks.replyingByBrain[thread] ?? {})
  initPlayback({ ensureSession, turnsAtWork, liveSayReply: (...reply) => work.now?.liveSayReply(...reply), NCI, NVC })
}

/** Also in another thread: whoever comes back to it hears the answer without a further tap on any sound. */
function replyDue(): boolean {
  const isBusy = agentStatusMap[agentIdOf(activeBrain)]?.busy === true
  return isBusy || Object.keys(replyBooks.replyingByBrain).length > 0
}

async function touchMic(): Promise<void> {
  await releaseMic(false)
  stopTracks(await getMicStream())
}
