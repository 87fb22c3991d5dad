/** A tap on an unheard reply plays it, and then every unheard one below it. */

import { logEl } from '@/ui/bubble'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { onWipe } from '@/util/wipe'
import { handleOf } from './bubble'
import { resumeReply } from './intake'
import { allLives } from './lives'
import { SPK, speechInterrupted } from './stop'

/** While it is true, a live reply does not start by itself: the chain will come to it. */
export let chaining = false
let chains = 0

onWipe('playback', () => {
  chaining = false
  chains++
})

/** The assistant's voice messages, in their order on screen. */
export function ccBubbles(): VoiceBubble[] {
  return [...logEl.querySelectorAll('.vbubble.cc')].flatMap((bubble) => handleOf(bubble) ?? [])
}

export async function playUnreadChain(from: VoiceBubble): Promise<void> {
  if (chaining) return
  chaining = true
  const chain = ++chains
  const stoppedBefore = allLives().filter(({ stopped }) => stopped)
  const ranOut = await playFrom(from)
  if (chain !== chains) return
  chaining = false
  if (!ranOut) return

  // What the chain has cut off or held back is still owed.
  for (const reply of allLives()) {
    const { h, turn, quiet, nativePlayback } = reply
    const silenced = stoppedBefore.includes(reply) || speechInterrupted(turn) || !SPK.mayAuto(turn)
    if (h.live?.streaming() && !silenced && !quiet && !nativePlayback) resumeReply(reply)
  }
}

/** Looks again after each message, since more may have come. False when it was stopped. */
async function playFrom(from: VoiceBubble): Promise<boolean> {
  const tried = new Set<VoiceBubble>()
  let next: VoiceBubble | undefined = from
  while (next) {
    tried.add(next)
    if (!(await next.playFull(next === from))) return false
    const all = ccBubbles()
    next = all.slice(all.indexOf(from) + 1).find((one) => one.isUnread() && !one.live?.streaming() && !tried.has(one))
  }
  return true
}
