/**
 * What is known of the present connection. It begins anew with each `ready`, and not only with each socket, because a
 * native call reconnects without the transport noticing.
 */

import { getReadyState, getTransportGeneration } from './ws'

interface Connection {
  generation: number
  /** When the cloud accepted it; 0 before that. */
  readyAt: number
  /** It has brought its first full history. */
  snapshot: boolean
  /** It has acknowledged an input. */
  acked: boolean
  /** It has had long enough to bring that history, and the page to bring a sender of every kind. */
  waitedOut: boolean
}

/** Counts the connections that the cloud accepted. */
export let connEpoch = 0
let latest = begin()

/** The one that stands, or the attempt at one. Compare it to learn whether the connection is still the same. */
export function thisConn(): Connection {
  if (latest.generation !== getTransportGeneration()) latest = begin()
  return latest
}

/** The cloud said `ready`. */
export function bumpConnEpoch(): void {
  connEpoch++
  if (thisConn().readyAt > 0) latest = begin()
  latest.readyAt = Date.now()
}

/** A socket opens also for a token that is about to be refused. What goes out before `ready` may never be read. */
export function connAccepted(): boolean {
  return getReadyState() === WebSocket.OPEN && thisConn().readyAt > 0
}

/** A full history came. True when it is the first of its connection. */
export function takeSnapshot(): boolean {
  const conn = thisConn()
  if (conn.readyAt === 0 || conn.snapshot) return false
  conn.snapshot = true
  return true
}

function begin(): Connection {
  return { generation: getTransportGeneration(), readyAt: 0, snapshot: false, acked: false, waitedOut: false }
}
