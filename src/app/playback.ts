/**
 * Spoken replies and voice messages, from the frame to the loudspeaker. At most one of them sounds at a time, and
 * `stopPlayback` is the one way to silence.
 *
 * The road of a reply: `frames` finds its record in `lives`; `intake` turns what arrives into pieces; `schedule` puts
 * them on the audio clock once the player grants the sound; `ending` stores the reply. A tap on a `bubble` fetches its
 * `clip` and plays it through `replay`.
 */

import { onResumeGap } from '@/net/resume'
import { onLogChange } from '@/ui/log-patch'
import { onLangChange } from './on-lang'
import { type PlaybackDeps, setDeps } from './playback/deps'
import { drawVoiceEntry, relabelVoices } from './playback/entries'
import { initGate } from './playback/gate'
import { dismissUnstored, freeAudioWhileHidden, keepUnfinished, retireGapLives } from './playback/lives'
import { voice } from './playback/stop'
import { setEntryViews } from './thread'

export { ccBubbles, lives } from './playback/book'
export { addVoiceBubble } from './playback/bubble'
export { playUnreadChain } from './playback/chain'
export { leaveThread } from './playback/ending'
export { coveredByLive } from './playback/entries'
export { frames } from './playback/frames'
export { SPK } from './playback/gate'
export { forgetReusedTurn, liveBusy, retireNativeLives } from './playback/lives'
export { aiIsSpeaking, noteShellVoice, playerBusy } from './playback/sources'
export {
  giveUserTheFloor,
  interruptLiveSpeech,
  interruptsReply,
  leaveChatStop,
  quiesceWebAudioForNative,
  replySounds,
  stopPlayback,
  voiceGoesOn,
  voiceUnderWay,
} from './playback/stop'

export function initPlayback(deps: PlaybackDeps): void {
  setDeps(deps)
  initGate(voice)
  document.addEventListener('visibilitychange', freeAudioWhileHidden)
  onResumeGap(() => retireGapLives(false))
  onLogChange(dismissUnstored)
  onLogChange(keepUnfinished)
  onLangChange(relabelVoices)
  setEntryViews({ voice: drawVoiceEntry })
}
