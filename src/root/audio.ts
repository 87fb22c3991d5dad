/** The root's share of sound: the one player queue, and the ways in which everything falls silent. */

import { t } from '@/i18n'
import { setError } from '@/ui/notify'
import { isAudioInterruption } from '@/util/audio-interruption'
import { createPlayer } from '@/util/player-queue'
import { messageOf } from '@/util/read'
import { onWipe } from '@/util/wipe'
import { NVC, releaseMic, stopVoice } from './stand-ins'

export const player = createPlayer()

/** Silences everything. The reason and whether `barge_in` already went out are for the playback block to come. */
export function stopPlayback(_reason: string, _bargeSent = false): void {
  player.clearAll()
}

/** True only when microphone and native call are known to be off; otherwise the identity must not change. */
export async function stopAudioForIdentityBoundary(): Promise<boolean> {
  return (await releaseMic(true)) && NVC.stopForIdentitySwitch()
}

/** A phone call or an alarm takes the audio device away. That is no crash: stop, and say so. */
export function onAudioInterruption(rejection: PromiseRejectionEvent): void {
  if (!isAudioInterruption(messageOf(rejection.reason))) return
  rejection.preventDefault()
  stopVoice()
  stopPlayback('voice_stop')
  setError(t('err.mic_interrupted'))
}

onWipe('playback', () => stopPlayback('identity_reset', true))
