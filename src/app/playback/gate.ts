/** Which replies may start to sound by themselves. Whoever is about to sound asks here. */

import { trimSet } from '@/util/misc'
import { createSpeakStop, type SpeakStopDeps } from '@/util/stop-speak'
import { rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import type { TurnId } from '@/wire/types'

const INTERRUPTED_MAX = 40

const voice: SpeakStopDeps = {
  live: () => [],
  stop() {},
  canShow: () => false,
  syncNative() {},
}

export const SPK = createSpeakStop(voice)

/** While it is true, a live reply does not start by itself: the unread chain will come to it. */
export let chaining = false

/** The replies that the user talked over. None of their segments sounds any more. */
const interrupted = new Set<string>()

onWipe('playback', () => {
  interrupted.clear()
  SPK.clear()
  chaining = false
})

/** The rooms that know the voice lie above this one. */
export function initGate(deps: SpeakStopDeps): void {
  Object.assign(voice, deps)
}

export function setChaining(on: boolean): void {
  chaining = on
}

export function noteInterrupted(turns: TurnId[]): void {
  for (const turn of turns) interrupted.add(rootTurn(turn))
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
