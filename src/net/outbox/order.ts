/** Whose turn it is: what goes out by itself, and what has to wait for what. Loading this module reads one flag. */

import type { ThreadId } from '@/wire/types'
import { thisConn } from '../conn-epoch'
import { local } from '../storage'
import { TAB_ID } from '../tabs'
import * as box from './box'
import type { OutboxEntry } from './entry'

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

/** All, when it is not held yet. */
function earlierThan(cmid: string): OutboxEntry[] {
  const all = inOrder()
  const at = all.findIndex((entry) => entry.cmid === cmid)
  return at < 0 ? all : all.slice(0, at)
}

/**
 * Nothing overtakes: while this is true an input of this thread is parked behind the others, even on an open line. With
 * the `cmid` of one that is held already, or the time of one that is not, only what came before it counts.
 */
export function outboxHasWaiting(thread: ThreadId, cmid = '', madeBefore = Infinity): boolean {
  const isAhead = (entry: OutboxEntry) => entry.ts < madeBefore && (!entry.uploading || entry.brain === thread)
  return earlierThan(cmid).some((entry) => isAhead(entry) && blocksLater(entry))
}

/** Whether the entry holds up the rest: it will go out by itself, or nobody knows yet whether it arrived. */
export function blocksLater(entry: OutboxEntry): boolean {
  // Until it has arrived: two lines keep no order between them.
  if (isLeftToOthers(entry)) return entry.state !== 'held' && !thisConn().waitedOut && !box.ask(entry, 'landed')
  return leavesByItself(entry) || isInDoubt(entry) || isUnjudged(entry)
}

export function leavesByItself(entry: OutboxEntry): boolean {
  if (isLeftToOthers(entry)) return entry.state !== 'held'
  if (!mayRelease()) return mustGoOut(entry)
  // After a reload the code that sends a recording comes later than that for lines.
  const hasSender = entry.kind in box.kinds || !thisConn().waitedOut
  return !entry.unreadable && entry.state === 'unsent' && box.isOwners(entry) && hasSender
}

/** Unless the history holds it: it never left, or it left on an earlier line and the cloud takes each id once. */
export function mustGoOut(entry: OutboxEntry): boolean {
  if (entry.unreadable || isLeftToOthers(entry)) return false
  return entry.state === 'unsent' || (entry.state === 'sent' && dedupe && !isOnThisLine(entry))
}

/**
 * An earlier line took it, and the first history is still to tell. Later ones wait even if it would not be resent: the
 * acknowledgement of one of them can make that safe, and this one would then follow it.
 */
function isUnjudged(entry: OutboxEntry): boolean {
  return !mayRelease() && entry.state === 'sent' && !entry.judged && !entry.unreadable && !isOnThisLine(entry)
}

/** Its own files, or those that were sent before it into its thread. An upload holds up no other thread. */
export function awaitsUpload({ cmid, brain, uploading = false }: OutboxEntry): boolean {
  return uploading || earlierThan(cmid).some((entry) => entry.uploading && entry.brain === brain)
}

/**
 * Another tab that lives sends it. That one may be frozen: after a while on an open line, what the cloud takes only once
 * goes out from here as well.
 */
export function isLeftToOthers({ tab, kind }: OutboxEntry): boolean {
  return tab !== TAB_ID && !(thisConn().waitedOut && dedupe && kind !== 'file')
}

/** An earlier line took it, a resend might be answered twice, and its sender still listens for a sign of it. */
export function isInDoubt(entry: OutboxEntry): boolean {
  if (dedupe || entry.state !== 'sent' || isOnThisLine(entry) || thisConn().waitedOut) return false
  return box.ask(entry, 'inDoubt')
}

/** Its acknowledgement is still due. */
export function isOnThisLine({ state, sentOn }: OutboxEntry): boolean {
  return state === 'sent' && sentOn === thisConn()
}

/** The first history has told what the cloud holds, or has kept everybody waiting for long enough. */
export function mayRelease(): boolean {
  const { snapshot, waitedOut } = thisConn()
  return snapshot || waitedOut
}
