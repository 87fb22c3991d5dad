/**
 * Counts the connections that the cloud accepted, and knows whether the present one has brought its first full
 * history. It counts `ready` frames, because a native call reconnects without the transport noticing.
 */

import { getReadyState, getTransportGeneration } from './ws'

export let connEpoch = 0
export let connReadyAt = 0
let readyGeneration: number | undefined
/** The transport's generation when the present connection brought its first full history. */
let snapshotGeneration: number | undefined

export function bumpConnEpoch(): void {
  connEpoch++
  connReadyAt = Date.now()
  readyGeneration = getTransportGeneration()
  snapshotGeneration = undefined
}

/** A socket opens also for a token that is about to be refused. What goes out before `ready` may never be read. */
export function connAccepted(): boolean {
  return getReadyState() === WebSocket.OPEN && readyGeneration === getTransportGeneration()
}

/** A full history came. True when it is the first of its connection. */
export function takeSnapshot(): boolean {
  if (connEpoch === 0 || snapshotGeneration !== undefined) return false
  snapshotGeneration = getTransportGeneration()
  return true
}

export function snapshotTaken(): boolean {
  return snapshotGeneration === getTransportGeneration()
}
