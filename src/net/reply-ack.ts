/** Tells the cloud which replies have reached the user, again and again until its history marks them delivered. */

import type { HistEntry } from '@/util/hist-entry'
import { onWipe } from '@/util/wipe'
import { shouldAckEntry } from '@/viewcore/rendered-ack'
import { installRenderedWatch, onRendered, renderedUrls } from './rendered-urls'
import { wsSendConfirmed } from './ws'

const LAST_BATCH_MAX = 200

/** Replaced at a change of person, which is how a send that was under way notices. */
let inFlight = new Set<string>()
/** Kept for the picture that loads after its history frame. */
let lastBatch: HistEntry[] = []

/** Takes a history frame's own entries. True when nothing was owed, or the transport took the acknowledgement. */
export async function ackRenderedReplies(entries: HistEntry[] = []): Promise<boolean> {
  if (entries.length === 0) return false
  installRenderedWatch()
  onRendered(ackLastBatch)
  lastBatch = entries.slice(-LAST_BATCH_MAX)

  const ids = [...new Set(entries.flatMap(owedId))]
  if (ids.length === 0) return true
  const sending = inFlight
  for (const id of ids) sending.add(id)
  const accepted = await wsSendConfirmed({ type: 'reply_ack', ids })
  for (const id of ids) sending.delete(id)
  return accepted && sending === inFlight
}

export function resetPendingReplyAcks(): void {
  inFlight = new Set()
  lastBatch = []
}
onWipe('reply acknowledgements', resetPendingReplyAcks)

function ackLastBatch(): void {
  void ackRenderedReplies(lastBatch)
}

function owedId(entry: HistEntry): string[] {
  const { r, rid, delivered } = entry
  return r === 'cc' && rid && !delivered && !inFlight.has(rid) && shouldAckEntry(entry, renderedUrls()) ? [rid] : []
}
