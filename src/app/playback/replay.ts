/** Plays one whole message on its bar: on the page, or through the shell while that carries a call. */

import { t } from '@/i18n'
import { ctxRunning, getCtx, nativeHasAudio } from '@/ui/audio-context'
import { setError, toast } from '@/ui/notify'
import { armSilencer, waitSilencerReady } from '@/ui/silencer'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { progressRatio, TAIL_SEC } from '@/ui/voice-seek'
import { watchIdentity } from '@/util/identity'
import { deps } from './deps'
import { noteNativeReplay, playbackSignal, player, startSource } from './sources'
import { stopPlayback } from './stop'

interface Start {
  /** Silence before it, in seconds. */
  lead?: number
  offset?: number
}

const IN_CALL_TOAST_MS = 3500

/**
 * Stops all else and takes the player at once, so that a reply arriving meanwhile only queues.
 * Settles when the sound is over or could not start; with false when it was stopped.
 */
export async function playBuffer(buffer: AudioBuffer, bar: VoiceBubble, start: Start = {}): Promise<boolean> {
  if (nativeHasAudio()) return false
  armSilencer()
  stopPlayback('manual_replay')
  const signal = playbackSignal()
  const over = new AbortController()
  const finish = () => over.abort()
  signal.addEventListener('abort', finish, { signal: over.signal })

  await player.replay(async () => {
    bar.setPlaying(true)
    bar.setRatio(progressRatio(start.offset ?? 0, buffer.duration))
    const finished = new Promise<void>((resolve) =>
      over.signal.addEventListener('abort', () => {
        bar.setPlaying(false)
        resolve()
      }),
    )
    await Promise.race([waitSilencerReady(), finished])
    if (!over.signal.aborted) sound(buffer, bar, start, over)
    await finished
  })
  return !signal.aborted
}

/** The shell plays whole files and tells no position. A replay never hangs up the call. */
export async function playInCall(bar: VoiceBubble, urls: readonly string[]): Promise<void> {
  if (urls.length === 0) return setError(t('voice.no_source'))
  const samePerson = watchIdentity()
  const playing = await deps.NVC.replayMedia(urls)
  if (!samePerson()) return
  if (!playing) return toast(t('voice.replay_in_call'), IN_CALL_TOAST_MS)
  bar.markRead()
  noteNativeReplay(bar)
}

function sound(buffer: AudioBuffer, bar: VoiceBubble, start: Start, over: AbortController): void {
  const ctx = getCtx()
  const offset = Math.max(0, Math.min(start.offset ?? 0, buffer.duration - TAIL_SEC))
  const begin = (now: number) => now + (start.lead ?? 0)
  const begun = ctxRunning() && startSource(buffer, begin, () => over.abort(), offset)
  if (!ctx || !begun) {
    over.abort()
    return
  }
  bar.markRead()

  // By the audio clock: when the sound stalls, so does the head.
  const paintVoiceHead = () => {
    if (over.signal.aborted) return
    bar.setRatio(progressRatio(offset + Math.max(0, ctx.currentTime - begun.at), buffer.duration))
    requestAnimationFrame(paintVoiceHead)
  }
  paintVoiceHead()
}
