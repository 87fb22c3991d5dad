/** Opening the socket, what its closing means, and the ways back. */

import { readFrame } from '@/util/read-frame'
import { FRAME } from '@/wire/frames'
import {
  adoptNewerStoredToken,
  backendToken,
  dropBackendToken,
  ensureBackendToken,
  getBackend,
  inCloud,
  wsUrl,
} from '../backend'
import { resumeAs, resumeQuery, resumeTake } from '../resume'
import { greet, handOverKeys, watchPresence } from './announce'
import { type ConnectionDetail, getReadyState, isOpen, line, listeners, report } from './line'
import {
  forgetPings,
  notePong,
  noteSignOfLife,
  probeAfterGap,
  probeAlive,
  startHeartbeat,
  stopWatching,
} from './liveness'

const CLOSE_REFUSED = 1008
/** This many refusals without a `ready` between them, and we stop trying. */
const REFUSALS_MAX = 4
/** Left to itself, a browser waits minutes for a handshake that got no answer. */
const HANDSHAKE_MS = 20_000
const AFTER_DROP_MS = 800
const AFTER_REFUSAL_MS = 1200
const AFTER_NEWER_TOKEN_MS = 300
/**
 * A browser that says "offline" may be wrong, and a service on this machine needs no network, so we still try. But ever
 * more rarely: after a dozen failures within a few minutes, the browser delays the attempt that could succeed.
 */
const OFFLINE_PAUSES_MS = [AFTER_DROP_MS, 2000, 5000, 15_000]
const OFFLINE_PAUSE_MAX_MS = 30_000

/** An attempt is waiting for its token and has no socket yet. */
let fetchingToken = false
/** One of the offline pauses runs, and not even a send cuts it short. */
let pausing = false
let offlineDrops = 0
let refusals = 0
let badAuth = false
let reconnectTimer = 0

/** One attempt, unless one is under way or the line stands. Resolves once the socket exists or the attempt ended. */
export async function connect(): Promise<void> {
  if (line.owner !== 'web' || fetchingToken || getReadyState() <= WebSocket.OPEN) return
  if (pausing && !navigator.onLine) return
  if (!getBackend()) return report('onboarding')
  // A socket whose close is still to come: the app must hear of the loss before a new line takes its place.
  if (line.socket) return dropDeadSocket()

  watchPresence()
  addEventListener('online', onNetworkBack)
  addEventListener('offline', onNetworkGone)

  const generation = ++line.generation
  pausing = false
  fetchingToken = true
  await ensureBackendToken()
  if (generation !== line.generation) return
  fetchingToken = false
  openSocket()
}

/** Ends the line and every way back to it, and tells nobody. */
export function disconnect(): void {
  line.generation++
  fetchingToken = false
  pausing = false
  clearTimeout(reconnectTimer)
  releaseSocket()
  stopWatching()
}

/** A new line, whether or not one is wanted. `resetAuth` forgives earlier refusals. */
export function forceReconnect({ resetAuth = false } = {}): void {
  disconnect()
  if (resetAuth) forgetRefusals()
  void connect()
}

export function connectIfWanted(): void {
  if (listeners.wanted()) void connect()
}

/** The one exit for a socket judged dead. To the app it is a drop like any other. */
export function dropDeadSocket(): void {
  disconnect()
  reportDrop()
  connectIfWanted()
}

/** The transport has given up after refusals. */
export function isBadAuth(): boolean {
  return badAuth
}

function openSocket(): void {
  const first = takeFirstLine()
  const socket = first?.socket ?? createSocket()
  if (!socket) {
    report('offline')
    return
  }
  const usedToken = backendToken()
  line.socket = socket
  line.accepted = false
  socket.binaryType = 'arraybuffer'
  socket.onopen = onOpen
  socket.onmessage = onMessage
  socket.onclose = (event) => onClose(event, usedToken)
  clearTimeout(reconnectTimer)
  reconnectTimer = window.setTimeout(dropDeadSocket, HANDSHAKE_MS)
  for (const event of first?.events ?? []) socket.dispatchEvent(event)
}

/** The page's head has opened one for whoever was signed in then. It counts if we would open the same one now. */
function takeFirstLine(): Window['firstLine'] {
  const first = window.firstLine
  if (!first) return undefined
  window.firstLine = undefined
  if (first.address === wsUrl() && first.socket.readyState <= WebSocket.OPEN) {
    resumeAs(first.instance)
    return first
  }
  first.socket.onopen = first.socket.onmessage = null
  first.socket.close()
  return undefined
}

function createSocket(): WebSocket | null {
  const address = wsUrl()
  try {
    return address ? new WebSocket(`${address}&${resumeQuery()}`) : null
  } catch {
    // The error quotes the address, and the address holds the token.
    console.warn('[transport]', 'the browser refused the socket address')
    return null
  }
}

/** A socket that was let go is never heard again, so no late event of it can touch its successor. */
function releaseSocket(): void {
  const { socket } = line
  if (!socket) return
  line.socket = null
  socket.onopen = socket.onmessage = socket.onclose = null
  socket.close()
  forgetPings()
}

function onOpen(): void {
  clearTimeout(reconnectTimer)
  offlineDrops = 0
  startHeartbeat()
  greet()
}

function onMessage(event: MessageEvent): void {
  const frame = readFrame(event.data)
  noteSignOfLife(frame?.type)
  if (frame?.type === FRAME.PONG) notePong()
  if (frame?.type === FRAME.READY) {
    line.accepted = true
    handOverKeys()
    forgetRefusals()
    report('connected')
  }
  if (resumeTake(frame)) listeners.message(event, frame)
}

function onClose({ code, reason }: CloseEvent, usedToken: string): void {
  if (code === CLOSE_REFUSED) {
    disconnect()
    onRefusal(reason, usedToken)
    return
  }
  // The heartbeat ticks on, as a second way back.
  releaseSocket()
  pausing = !navigator.onLine
  reportDrop({ code })
  reconnectIn(pausing ? (OFFLINE_PAUSES_MS[offlineDrops++] ?? OFFLINE_PAUSE_MAX_MS) : AFTER_DROP_MS)
}

function onRefusal(reason: string, usedToken: string): void {
  refusals++
  const unverified = reason === 'verify_required' && usedToken !== '' && usedToken === backendToken()
  if (!inCloud(getBackend()) || (refusals >= REFUSALS_MAX && !unverified)) {
    badAuth = true
    report('offline', { reselect: true })
  } else if (!unverified && adoptNewerStoredToken(usedToken)) {
    report('connecting')
    reconnectIn(AFTER_NEWER_TOKEN_MS)
  } else {
    dropBackendToken()
    if (unverified) dispatchEvent(new CustomEvent('ew:verify-required', { detail: { token: usedToken } }))
    report('reauth')
    reconnectIn(AFTER_REFUSAL_MS)
  }
}

function forgetRefusals(): void {
  refusals = 0
  badAuth = false
}

function reportDrop(detail?: ConnectionDetail): void {
  report('blip', detail)
  if (listeners.wanted()) report('connecting')
}

function reconnectIn(ms: number): void {
  clearTimeout(reconnectTimer)
  reconnectTimer = window.setTimeout(() => {
    pausing = false
    connectIfWanted()
  }, ms)
}

/** The line itself is asked: it may not have needed the network that went. */
function onNetworkGone(): void {
  probeAlive()
}

/** A socket from before the outage may still look open, or still be opening, on a network that is gone. */
function onNetworkBack(): void {
  if (isOpen()) probeAfterGap()
  else if (getReadyState() === WebSocket.CONNECTING) forceReconnect()
  else if (!badAuth) connectIfWanted()
}
