/** Where the call stands. It lies below the voice blocks, so that all of them, and the first screen, can ask. */

import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'

/** A call runs, on the page or in the shell. */
export let running = false
/** The shell's runtime carries it. */
export let nativeCallRunning = false
export let starting = false
/** A call was stopped because the page was hidden, and the user has not been told yet. */
export let wasRunning = false
/** When the user came back to such a page, until the next call. */
export let backAt = 0
/** A message is being recorded while a key is held, outside any call. */
export let pttRecording = false
/** With whom the call is held: where it began, or where the user has last spoken. Unknown after a reload. */
export let callThread: ThreadId = ''
/** Moves on at every start and stop: whatever began under an older number is stale. */
export let voiceStartGeneration = 0

export function callUnderWay(): boolean {
  return running || starting
}

export function setRunning(on: boolean): void {
  running = on
  backAt = 0
}

export function setNativeCallRunning(on: boolean): void {
  nativeCallRunning = on
}

export function setStarting(on: boolean): void {
  starting = on
}

export function setWasRunning(on: boolean): void {
  wasRunning = on
}

export function setBackAt(time: number): void {
  backAt = time
}

onWipe('voice uplink', () => {
  setWasRunning(false)
  setBackAt(0)
  setCallThread('')
})

export function setPttRecording(on: boolean): void {
  pttRecording = on
}

export function setCallThread(thread: ThreadId): void {
  callThread = thread
}

export function bumpVoiceStartGeneration(): number {
  return ++voiceStartGeneration
}
