/** The inputs in their order, and the line as it is now. Loading this module reads one flag. */

import type { ThreadId } from '@/wire/types'
import { thisConn } from '../conn-epoch'
import { local } from '../storage'
import { TAB_ID } from '../tabs'
import * as box from './box'
import type { OutboxEntry } from './entry'
import { isInHand } from './shelf'
import { type Line, type Turn, turnsOf } from './turns'

const DEDUPE_KEY = 'ew_outbox_dedupe'

/** The cloud acknowledges inputs by id, and so takes each only once. Without that a resend could be answered twice. */
export let dedupe = local.get(DEDUPE_KEY) === '1'

export function setDedupe(on: boolean): void {
  if (on !== dedupe) local.set(DEDUPE_KEY, on ? '1' : '0')
  dedupe = on
}

export function inOrder(): OutboxEntry[] {
  return [...box.entries.values()].sort((a, b) => a.ts - b.ts)
}

export function lineNow(): Line {
  const conn = thisConn()
  const { snapshot, waitedOut } = conn
  // After a reload the code that sends a recording comes later than that for lines.
  const isSendable = (entry: OutboxEntry) => box.isOwners(entry) && (entry.kind in box.kinds || !waitedOut)
  return { tab: TAB_ID, conn, mayRelease: snapshot || waitedOut, waitedOut, dedupe, isSendable, isInHand, ask: box.ask }
}

export function turnsNow(): Map<OutboxEntry, Turn> {
  return turnsOf(inOrder(), lineNow())
}

/** Without a tap. */
export function leavesByItself({ state, tab }: OutboxEntry): boolean {
  return state === 'unsent' || (state === 'sent' && (dedupe || tab !== TAB_ID))
}

/**
 * Nothing overtakes: while this is true an input of this thread is parked behind the others, even on an open line. With
 * the `cmid` of one that is held already, only what came before it counts.
 */
export function outboxHasWaiting(thread: ThreadId, cmid = ''): boolean {
  const turns = [...turnsNow()]
  const at = turns.findIndex(([entry]) => entry.cmid === cmid)
  const earlier = at < 0 ? turns : turns.slice(0, at)
  return earlier.some(([{ brain }, turn]) => turn !== 'rests' && (turn !== 'busy' || brain === thread))
}

/** What is said in a call waits for no upload, and only for what was made before it. */
export function outboxGoesBefore(sentAt: number): boolean {
  return [...turnsNow()].some(([{ ts }, turn]) => ts < sentAt && (turn === 'goes' || turn === 'waits'))
}
