/** The root's share of sound. Until the playback block is here nothing sounds, and there is nothing to stop. */

import { t } from '@/i18n'
import { setError } from '@/ui/notify'
import { isAudioInterruption } from '@/util/audio-interruption'
import { messageOf } from '@/util/read'
import { call, playback } from './blocks'
import { NVC } from './shell'

export function stopPlayback(reason: string, bargeSent = false): void {
  playback.now?.stopPlayback(reason, bargeSent)
}

/** For a screen or sheet that takes the user away from the chat. */
export function leaveChatStop(): void {
  playback.now?.leaveChatStop()
}

export function aiIsSpeaking(): boolean {
  return playback.now?.aiIsSpeaking() ?? false
}

/** Ends any call or recording. True when the microphone is known to be off. */
export async function releaseMic(keepOffline: boolean): Promise<boolean> {
  return call.now?.releaseMic(keepOffline) ?? true
}

/** True only when microphone and native call are known to be off; otherwise the identity must not change. */
export async function stopAudioForIdentityBoundary(): Promise<boolean> {
  return (await releaseMic(true)) && NVC.stopForIdentitySwitch()
}

/** A phone call or an alarm takes the audio device away. That is no crash: stop, and say so. */
export function onAudioInterruption(rejection: PromiseRejectionEvent): void {
  if (!isAudioInterruption(messageOf(rejection.reason))) return
  rejection.preventDefault()
  onMicInterrupted()
}

export function onMicInterrupted(): void {
  void call.now?.stopVoice()
  stopPlayback('voice_stop')
  setError(t('err.mic_interrupted'))
}
