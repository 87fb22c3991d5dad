/** Whose turn it is: what each input does now, and what has to wait for what. */

import type { OutboxEntry } from './entry'

/**
 * - `goes`: it leaves at the next release.
 * - `waits`: for the first history, another tab or an answer, or behind one that does. So does all that comes later.
 * - `busy`: its files are being uploaded, or it only keeps a place, or it is behind such a one. Other threads go on.
 * - `rests`: it is out, or asks for a tap. It holds up nothing.
 */
export type Turn = 'goes' | 'waits' | 'busy' | 'rests'

export interface Line {
  /** This tab. */
  tab: string
  conn: object
  /** The first history has told what the cloud holds, or has kept everybody waiting for long enough. */
  mayRelease: boolean
  /** It was long enough, for other tabs and for a sender of every kind, too. */
  waitedOut: boolean
  /** The cloud takes each input only once. Without that a resend could be answered twice. */
  dedupe: boolean
  /** It is this person's, and its sender is here or on its way. */
  isSendable(entry: OutboxEntry): boolean
  /** Of another tab's: that one has something before it which is not ready yet. */
  isInHand(entry: OutboxEntry): boolean
  ask(entry: OutboxEntry, what: 'landed' | 'inDoubt'): boolean
}

/** The entries come in their order. */
export function turnsOf(entries: readonly OutboxEntry[], line: Line): Map<OutboxEntry, Turn> {
  const turns = new Map<OutboxEntry, Turn>()
  const busy = new Set<string>()
  let isHeldUp = false
  for (const entry of entries) {
    const own = turnOf(entry, line)
    if (own === 'busy') busy.add(entry.brain)
    const turn: Turn = own !== 'rests' && busy.has(entry.brain) ? 'busy' : own === 'goes' && isHeldUp ? 'waits' : own
    isHeldUp ||= turn === 'waits'
    turns.set(entry, turn)
  }
  return turns
}

function turnOf(entry: OutboxEntry, line: Line): Turn {
  const { state } = entry
  if (entry.uploading) return 'busy'
  if (state === 'held' || entry.unreadable) return 'rests'
  if (isLeftToOthers(entry, line)) {
    if (line.waitedOut || line.ask(entry, 'landed')) return 'rests'
    return line.isInHand(entry) ? 'busy' : 'waits'
  }
  if (state === 'unsent') return !line.mayRelease ? 'waits' : line.isSendable(entry) ? 'goes' : 'rests'
  if (entry.sentOn === line.conn) return 'rests'
  // An earlier line took it. Later ones wait even if it would not be resent: the acknowledgement of one of them can make
  // that safe, and this one would then follow it.
  const isUnjudged = !line.mayRelease && (line.dedupe || !entry.judged)
  return isUnjudged || isInDoubt(entry, line) ? 'waits' : 'rests'
}

/**
 * Another tab that lives sends it. That one may be frozen: after a while on an open line, what the cloud takes only once
 * goes out from here as well, unless that tab has something before it in hand.
 */
export function isLeftToOthers(entry: OutboxEntry, line: Line): boolean {
  if (entry.tab === line.tab) return false
  return !line.waitedOut || !line.dedupe || entry.kind === 'file' || line.isInHand(entry)
}

/** An earlier line took it, a resend might be answered twice, and its sender still listens for a sign of it. */
export function isInDoubt(entry: OutboxEntry, line: Line): boolean {
  if (line.dedupe || line.waitedOut || entry.state !== 'sent' || entry.sentOn === line.conn) return false
  return line.ask(entry, 'inDoubt')
}
