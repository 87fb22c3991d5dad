/** Every voice that the page sounds is started here, so that "is something audible?" has one answer. */

import { ctxDead, getCtx, restLater } from '@/ui/audio-context'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { createPlayer } from '@/util/player-queue'
import { NA } from '../platform'
import { SPK } from './gate'

type OnEnd = () => void

/** Decides who may sound. */
export const player = createPlayer()

/** Those that sound or are scheduled to. */
export const playingSrcs = new Map<AudioBufferSourceNode, OnEnd>()

let generation = new AbortController()
/** The shell has told that the voice which it plays is silent. */
export let shellSilent = false
/** The message that the shell plays during a call. */
let nativeReplay: VoiceBubble | undefined

export function aiIsSpeaking(): boolean {
  return playingSrcs.size > 0
}

export function playerBusy(): boolean {
  return player.cur !== null
}

/** Aborted by the next stop of playback: what was begun before that must not sound. */
export function playbackSignal(): AbortSignal {
  return generation.signal
}

/**
 * `when` tells from the audio clock at what time on it the sound is to begin. Null when it cannot start. `onEnd` is not
 * called for a source that is stopped.
 */
export function startSource(buffer: AudioBuffer, when: (now: number) => number, onEnd: OnEnd, offset = 0) {
  const ctx = getCtx()
  if (!ctx) return null
  const source = new AudioBufferSourceNode(ctx, { buffer })
  let at: number
  try {
    // This may wait for the sound that is being made, while the clock goes on.
    source.connect(ctx.destination)
    at = when(ctx.currentTime)
    source.start(at, offset)
  } catch (error) {
    console.warn('[playback]', error)
    return null
  }
  source.onended = () => endSource(source)
  ctx.addEventListener('statechange', endOrphans)
  playingAdd(source, onEnd)
  return { source, at }
}

export function stopSource(source: AudioBufferSourceNode): void {
  source.onended = null
  source.stop()
  source.disconnect()
  playingDel(source)
}

/** Silences all, and calls off whatever was about to sound. */
export function stopAllSources(): void {
  for (const source of playingSrcs.keys()) stopSource(source)
  player.clearAll()
  clearNativeReplay()
  const old = generation
  generation = new AbortController()
  old.abort()
}

export function noteNativeReplay(bar: VoiceBubble): void {
  clearNativeReplay()
  nativeReplay = bar
  bar.setPlaying(true)
}

/** What the shell tells of its own voice. */
export function noteShellVoice(sounds: boolean): void {
  shellSilent = !sounds
  if (!sounds) clearNativeReplay()
}

/** Nothing sounds there any more, or nobody would tell: the call is over. */
export function clearNativeReplay(): void {
  nativeReplay?.setPlaying(false)
  nativeReplay = undefined
}

function endSource(source: AudioBufferSourceNode): void {
  const onEnd = playingSrcs.get(source)
  stopSource(source)
  onEnd?.()
  SPK.sync()
}

/** A source whose context has died never reports its end, and would hold the player for good. */
function endOrphans(): void {
  for (const source of [...playingSrcs.keys()]) if (ctxDead(source.context)) endSource(source)
}

function playingAdd(source: AudioBufferSourceNode, onEnd: OnEnd): void {
  if (playingSrcs.set(source, onEnd).size > 1) return
  NA.playOn()
  SPK.sync()
}

function playingDel(source: AudioBufferSourceNode): void {
  if (!playingSrcs.delete(source) || playingSrcs.size > 0) return
  NA.playOff()
  restLater()
}
