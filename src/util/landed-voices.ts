/** Which voice messages a history proves to have arrived, where its entries do not name them. In doubt, none. */

import type { ThreadId } from '@/wire/types'
import { brainOf } from './brain-id'
import type { HistEntry } from './hist-entry'

export interface SentVoice {
  brain: ThreadId
  /** When it went out, by the cloud's clock. */
  at: number
  durSec: number
}

/** The two clocks differ, and a transcript takes its time. */
const LANDS_BEFORE_MS = 30_000
const LANDS_AFTER_MS = 300_000
const DURATION_TOLERANCE_SEC = 0.051

export function landedVoices<Voice extends SentVoice>(sent: readonly Voice[], landed: readonly HistEntry[]): Voice[] {
  const open = new Set(sent)
  const unclaimed = new Set(landed)
  for (const voice of sent) {
    const matches = [...unclaimed].filter((entry) => landedIsThisVoice(entry, voice))
    const claimants = [...open].filter((other) => matches.some((entry) => landedIsThisVoice(entry, other)))
    if (!matches[0] || claimants.length > matches.length) continue
    unclaimed.delete(matches[0])
    open.delete(voice)
  }
  return sent.filter((voice) => !open.has(voice))
}

function landedIsThisVoice(entry: HistEntry, { brain, at, durSec }: SentVoice): boolean {
  // An entry with an id has said whose it is.
  if (entry.r !== 'me' || entry.kind !== 'voice' || entry.cmid || brainOf(entry) !== brain) return false
  if (!entry.ts || !entry.durSec || !durSec || Math.abs(entry.durSec - durSec) > DURATION_TOLERANCE_SEC) return false
  return entry.ts >= at - LANDS_BEFORE_MS && entry.ts <= at + LANDS_AFTER_MS
}
