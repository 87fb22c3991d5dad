/** The ways in which the voice falls silent. */

import { activeBrain } from '@/net/active-brain'
import { playbackDeathEndsReply, queuePlaybackKilledDiagnostic } from '@/net/native-terminal-diagnostics'
import { noteUserSpoke, wsSend } from '@/net/ws'
import { yieldCtxToNative } from '@/ui/audio-context'
import { logEl } from '@/ui/bubble'
import { recEnds } from '@/ui/rec-indicator'
import { pauseSilencer } from '@/ui/silencer'
import type { SpeakStopDeps } from '@/util/stop-speak'
import { isFiller, rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import { renderHead } from '../head-status'
import { allLives, type LiveReply } from './book'
import { deps } from './deps'
import { noteInterrupted, SPK, speechInterrupted } from './gate'
import { listens } from './intake'
import { dropPieces, hasMoreToSay, stopReply } from './schedule'
import { aiIsSpeaking, player, playingSrcs, shellSilent, stopAllSources } from './sources'

/** What the gate knows of the voice, and how it silences it. */
export const voice: SpeakStopDeps = {
  live: () => allLives().flatMap((reply) => (!reply.nativePlayback && hasMoreToSay(reply) ? reply.turn : [])),
  stop(reason) {
    stopPlayback(reason)
    deps.NVC.stopSpeaking()
  },
  canShow: speakStopReachable,
  syncNative() {
    deps.NCI.sync()
    renderHead()
  },
}

onWipe('playback', () => stopPlayback('identity_reset', true))

/** `bargeSent`: the same gesture has told the cloud already. */
export function stopPlayback(reason: string, bargeSent = false): void {
  const replies = allLives()
  const inFlight = replies.filter(({ stopped, phase }) => !stopped && phase === 'open').length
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

/** Nobody talks over the user: a reply that begins while they speak waits until they are through. */
export function giveUserTheFloor(): void {
  void player.replay(recEnds)
}

/** Of a reply that came live; not of an old message. */
export function replySounds(): boolean {
  return allLives().some(sounds)
}

/**
 * Whether the cloud must hear that the user begins to talk. It may then stop what it is at work on, so somebody who
 * talks over an old message, or over an answer whose turn has ended, must not be taken to mean that.
 */
export function interruptsReply(): boolean {
  const atWork = deps.turnsAtWork(activeBrain)
  const isOfThese = ({ turn }: LiveReply) => isFiller(turn) || atWork.includes(rootTurn(turn))
  return aiIsSpeaking() && (atWork.length === 0 || allLives().filter(sounds).some(isOfThese))
}

/** The user has begun to speak. */
export function interruptLiveSpeech(): void {
  const speaking = interruptsReply()
  noteInterrupted(allLives().flatMap((reply) => (hasMoreToSay(reply) ? reply.turn : [])))
  stopPlayback('vad_speech_start', true)
  for (const reply of allLives()) if (speechInterrupted(reply.turn)) dropPieces(reply)
  if (speaking) wsSend({ type: FRAME.BARGE_IN, why: 'speech', brain: activeBrain })
  giveUserTheFloor()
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

/** Something sounds, or a tapped message still loads. */
export function voiceUnderWay(): boolean {
  return aiIsSpeaking() || !!logEl.querySelector('.voice[aria-busy]')
}

/** Whether anything that was said since then sounds, or will by itself. */
export function voiceGoesOn(since: number): boolean {
  return allLives().some((reply) => reply.startedAt >= since && goesOn(reply))
}

function sounds({ sources }: LiveReply): boolean {
  return sources.size > 0
}

function goesOn(reply: LiveReply): boolean {
  if (reply.nativePlayback) return reply.viaNative && !shellSilent
  return listens(reply) && hasMoreToSay(reply) && SPK.mayAuto(reply.turn)
}

function speakStopReachable(): boolean {
  return !!logEl.querySelector('.voice.playing') || allLives().some(({ stopped, h }) => !stopped && h.el.isConnected)
}
