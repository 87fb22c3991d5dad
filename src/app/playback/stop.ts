/** The ways in which the voice falls silent, and what is remembered of each. */

import { activeBrain } from '@/net/active-brain'
import { playbackDeathEndsReply, queuePlaybackKilledDiagnostic } from '@/net/native-terminal-diagnostics'
import { noteUserSpoke, wsSend } from '@/net/ws'
import { yieldCtxToNative } from '@/ui/audio-context'
import { logEl } from '@/ui/bubble'
import { pauseSilencer } from '@/ui/silencer'
import { trimSet } from '@/util/misc'
import { createSpeakStop } from '@/util/stop-speak'
import { rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { TurnId } from '@/wire/types'
import { deps } from './deps'
import { allLives } from './lives'
import { dropPieces, hasMoreToSay, stopReply } from './schedule'
import { aiIsSpeaking, playingSrcs, stopAllSources } from './sources'

const INTERRUPTED_MAX = 40

/** The replies that the user talked over. None of their segments sounds any more. */
const interrupted = new Set<string>()

export const SPK = createSpeakStop({
  live: () => allLives().flatMap((reply) => (!reply.nativePlayback && hasMoreToSay(reply) ? reply.turn : [])),
  playing: () => aiIsSpeaking() || deps.NVC.speaking(),
  stop(reason) {
    stopPlayback(reason)
    deps.NVC.stopSpeaking()
  },
  canShow: speakStopReachable,
  syncNative: () => deps.NCI.sync(),
})

onWipe('playback', () => {
  stopPlayback('identity_reset', true)
  interrupted.clear()
  SPK.clear()
})

/** `bargeSent`: the same gesture has told the cloud already. */
export function stopPlayback(reason: string, bargeSent = false): void {
  const replies = allLives()
  const inFlight = replies.filter(({ stopped, ended }) => !stopped && !ended).length
  const state = `live${replies.length}_fly${inFlight}_src${playingSrcs.size}`

  // The silence first; the paperwork can wait.
  stopAllSources()
  replies.forEach(stopReply)
  SPK.sync()

  const abandons = playbackDeathEndsReply(reason)
  if (abandons) noteUserSpoke()
  if (inFlight === 0) return
  queuePlaybackKilledDiagnostic(reason, state)
  if (abandons && !bargeSent) wsSend({ type: FRAME.PLAYBACK_DEAD, brain: activeBrain })
}

/** The user has begun to speak. The cloud is told only when there was a voice to talk over. */
export function interruptLiveSpeech(): void {
  const speaking = aiIsSpeaking()
  for (const { turn } of allLives().filter(hasMoreToSay)) interrupted.add(rootTurn(turn))
  stopPlayback('vad_speech_start', true)
  for (const reply of allLives()) if (speechInterrupted(reply.turn)) dropPieces(reply)
  if (speaking) wsSend({ type: FRAME.BARGE_IN, why: 'speech', brain: activeBrain })
  trimSet(interrupted, INTERRUPTED_MAX)
}

export function speechInterrupted(turn: TurnId): boolean {
  return interrupted.has(rootTurn(turn))
}

/** The reply is neither talked over nor muted any longer. */
export function forgetSilencing(turn: TurnId): void {
  interrupted.delete(rootTurn(turn))
  SPK.forget(turn)
}

export function leaveChatStop(): void {
  stopPlayback('leave_chat')
  if (deps.NVC.owns()) deps.NVC.stopPlayback()
}

/** Hands the device's audio to the native call runtime. False when the page's context would not let go. */
export function quiesceWebAudioForNative(): Promise<boolean> {
  stopPlayback('native_claim')
  pauseSilencer()
  return yieldCtxToNative()
}

function speakStopReachable(): boolean {
  return !!logEl.querySelector('.voice.playing') || allLives().some(({ stopped, h }) => !stopped && h.el.isConnected)
}
