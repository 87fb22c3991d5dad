/** What a call does to playback, without the call. */

import { SPK } from '@/app/playback'

export { interruptLiveSpeech, stopPlayback } from '@/app/playback'

export const hangUp = () => SPK.hangup()
