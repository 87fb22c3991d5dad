/**
 * The mute gate: which spoken replies may start by themselves. One that the user stopped stays silent in all its later
 * segments. And hanging up ends the listening, not the speaking: the reply under way may finish, and others wait.
 */

import type { TurnId } from '@/wire/types'
import { trimSet } from './misc'
import { rootTurn } from './turn-id'

export interface SpeakStopDeps {
  /** The turns that still have something to say. */
  live(): TurnId[]
  stop(reason: typeof STOP_REASON): void
  /** The screen offers a way to silence the voice. */
  canShow(): boolean
  syncNative(): void
}

export const STOP_REASON = 'speak_stop'
const MUTED_CAP = 8

export function judgeAuto(turn: TurnId, muted: ReadonlySet<string>, grace: ReadonlySet<string>): boolean {
  const root = rootTurn(turn)
  return !muted.has(root) && (grace.size === 0 || grace.has(root))
}

export function createSpeakStop(deps: SpeakStopDeps) {
  const muted = new Set<string>()
  /** The replies that were alive when the call ended, for as long as they are. */
  const grace = new Set<string>()

  const aliveRoots = () => deps.live().map(rootTurn)

  function sweep(): void {
    for (const root of grace) if (!aliveRoots().includes(root)) grace.delete(root)
  }

  function sync(): void {
    sweep()
    deps.syncNative()
  }

  function silence(): void {
    grace.clear()
    deps.stop(STOP_REASON)
  }

  return {
    sync,

    mayAuto(turn: TurnId): boolean {
      sweep()
      return judgeAuto(turn, muted, grace)
    },

    /** A call has ended. Gives the number of replies that may finish: none, when nothing on screen could stop them. */
    hangup(): number {
      if (deps.canShow()) for (const root of aliveRoots()) grace.add(root)
      else silence()
      sync()
      return grace.size
    },

    /** The user wants silence. */
    stop(): void {
      for (const root of aliveRoots()) muted.add(root)
      trimSet(muted, MUTED_CAP)
      silence()
    },

    forget(turn: TurnId): void {
      muted.delete(rootTurn(turn))
      grace.delete(rootTurn(turn))
    },

    clear(): void {
      muted.clear()
      grace.clear()
    },
  }
}
