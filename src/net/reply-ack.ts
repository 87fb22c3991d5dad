/** Tells the cloud which replies have reached the user, again and again until its history marks them delivered. */

import type { HistEntry } from '@/util/hist-entry'
import { trimSet } from '@/util/misc'
import { onWipe } from '@/util/wipe'
import { shouldAckEntry } from '@/viewcore/rendered-ack'
import { FRAME } from '@/wire/frames'
import { installRenderedWatch, onRendered, renderedUrls } from './rendered-urls'
import { wsSendConfirmed } from './ws'

const UNSHOWN_MAX = 200

const inFlight = new Set<string>()
/** Pictures and films that have not been on screen yet, by reply id. Many more frames may come before they are. */
const unshown = new Map<string, HistEntry>()

/** Takes a history frame's own entries. True when nothing was owed, or the transport took the acknowledgement. */
export async function ackRenderedReplies(entries: HistEntry[] = []): Promise<boolean> {
  if (entries.length === 0) return false
  installRenderedWatch()
  onRendered(ackUnshown)
  for (const entry of entries) keepUntilShown(entry)
  trimSet(unshown, UNSHOWN_MAX)

  const ids = [...new Set(entries.flatMap(owedId))]
  if (ids.length === 0) return true
  for (const id of ids) inFlight.add(id)
  const accepted = await wsSendConfirmed({ type: FRAME.REPLY_ACK, ids })
  for (const id of ids) inFlight.delete(id)
  return accepted
}

export function resetPendingReplyAcks(): void {
  inFlight.clear()
  unshown.clear()
}
onWipe('reply acknowledgements', resetPendingReplyAcks)

function ackUnshown(): void {
  void ackRenderedReplies([...unshown.values()])
}

function keepUntilShown(entry: HistEntry): void {
  const { r, rid, delivered } = entry
  if (r !== 'cc' || !rid) return
  if (delivered || shouldAckEntry(entry, renderedUrls())) unshown.delete(rid)
  else unshown.set(rid, entry)
}

function owedId(entry: HistEntry): string[] {
  const { r, rid, delivered } = entry
  return r === 'cc' && rid && !delivered && !inFlight.has(rid) && shouldAckEntry(entry, renderedUrls()) ? [rid] : []
}
