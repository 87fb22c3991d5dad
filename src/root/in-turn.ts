/**
 * The one table of frame handlers, and the order in which things from the line are dealt with: as they came. While the
 * code for one of them is on its way, all behind it wait too.
 */

import { attempt } from '@/util/attempt'
import { after } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import type { FrameHandlers } from '@/wire/types'

interface Job {
  run(): void
  mustWait?(): boolean
}

/** Code that does not come must not silence the conversation: after this long only its own frames go on waiting. */
const PATIENCE_MS = 8000
const WAITING_MAX = 5000

/** Without a prototype, so that a frame of type "constructor" finds nothing. */
export const FRAME_HANDLERS: FrameHandlers = Object.create(null)

const waiting: Job[] = []
let outOfPatience = false
let stopClock: (() => void) | undefined

onWipe('transport', () => {
  waiting.length = 0
  takeWaiting()
})

export function addHandlers(...tables: FrameHandlers[]): void {
  for (const handlers of tables) {
    const taken = Object.keys(handlers).filter((name) => name in FRAME_HANDLERS)
    if (taken.length > 0) throw new Error(`These frames have a handler already: ${taken}`)
    Object.assign(FRAME_HANDLERS, handlers)
  }
}

/** Runs `run` when all that came before it is done: nearly always at once. */
export function inTurn(run: () => void, mustWait?: () => boolean): void {
  if (waiting.push({ run, mustWait }) > WAITING_MAX) waiting.shift()
  takeWaiting()
}

/** Does all that can be done by now. */
export function takeWaiting(): void {
  for (let job = nextJob(); job; job = nextJob()) attempt('frame', job.run)
  if (waiting.length > 0) {
    stopClock ??= after(PATIENCE_MS, loseTheOrder)
    return
  }
  stopClock?.()
  stopClock = undefined
  outOfPatience = false
}

function nextJob(): Job | undefined {
  const at = outOfPatience ? waiting.findIndex((job) => !job.mustWait?.()) : waiting[0]?.mustWait?.() ? -1 : 0
  return at < 0 ? undefined : waiting.splice(at, 1)[0]
}

function loseTheOrder(): void {
  outOfPatience = true
  takeWaiting()
}
