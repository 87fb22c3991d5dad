/** A tap on an unheard reply plays it, and then every unheard one below it. */

import type { VoiceBubble } from '@/ui/voice-bubble'
import { onWipe } from '@/util/wipe'
import { allLives, ccBubbles } from './book'
import { chaining, SPK, setChaining, speechInterrupted } from './gate'
import { resumeReply } from './intake'

let chains = 0

onWipe('playback', () => void chains++)

export async function playUnreadChain(from: VoiceBubble): Promise<void> {
  if (chaining) return
  setChaining(true)
  const chain = ++chains
  const stoppedBefore = allLives().filter(({ stopped }) => stopped)
  const ranOut = await playFrom(from)
  if (chain !== chains) return
  setChaining(false)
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
    // It said why it stays silent. Nothing else may then begin by itself once there is a line.
    if (from.isUnread()) return true
    const all = ccBubbles()
    next = all.slice(all.indexOf(from) + 1).find((one) => one.isUnread() && !one.live?.streaming() && !tried.has(one))
  }
  return true
}
