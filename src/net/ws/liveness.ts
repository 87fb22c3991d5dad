/**
 * Finds the socket that looks open and is dead. Silence counts only while the page was awake to hear:
 * after a freeze the line is asked, never judged.
 */

import { attempt } from '@/util/attempt'
import { FRAME } from '@/wire/frames'
import { connect, dropDeadSocket } from './connect'
import { isOpen, line, listeners } from './line'
import { wsSend } from './send'

/** True: alive. False: dead, and about to be replaced. Null: no verdict, there is no such socket any more. */
type ProbeListener = (alive: boolean | null) => void

const HEARTBEAT_MS = 20_000
/** A tick this long after the last one means that the page was frozen in between. */
const FROZEN_GAP_MS = 2 * HEARTBEAT_MS
const DEAD_AFTER_MS = 45_000
const PROBE_MS = 5000
/** A probe's timer that fires later than this has slept through its window. */
const PROBE_OVERRUN_MS = 3000

let heartbeat = 0
let lastTickAt = 0
let lastPongAt = 0
let lastRxAt = 0
let probe: { timer: number; waiters: ProbeListener[] } | null = null

export function startHeartbeat(): void {
  stopWatching()
  lastTickAt = lastPongAt = Date.now()
  heartbeat = window.setInterval(tick, HEARTBEAT_MS)
}

export function stopWatching(): void {
  clearInterval(heartbeat)
  endProbe(null)
}

/** Any message at all answers a probe; only `markPong` satisfies the heartbeat. */
export function noteSignOfLife(): void {
  lastRxAt = Date.now()
  endProbe(true)
}

export function markPong(): void {
  lastPongAt = lastRxAt = Date.now()
}

export function getLastRxAt(): number {
  return lastRxAt
}

/**
 * Asks the open socket for a sign of life within `ms`, and replaces it when none comes. Those who ask while a probe
 * runs share its verdict. False when there is nothing to ask.
 */
export function probeAlive(ms = PROBE_MS, onResult: ProbeListener = () => {}): boolean {
  if (!isOpen()) {
    attempt('probe', () => onResult(null))
    return false
  }
  probe ??= { timer: ask(ms > 0 ? ms : PROBE_MS), waiters: [] }
  probe.waiters.push(onResult)
  return true
}

function tick(): void {
  if (!listeners.wanted()) return
  const now = Date.now()
  const wasFrozen = now - lastTickAt > FROZEN_GAP_MS
  lastTickAt = now
  if (wasFrozen) {
    lastPongAt = now
    probeAlive()
  }
  if (!isOpen()) {
    void connect()
    return
  }
  wsSend({ type: FRAME.PING })
  if (now - lastPongAt > DEAD_AFTER_MS) dropDeadSocket()
}

/** Pings, and returns the timer that judges the silence. */
function ask(ms: number): number {
  const { socket } = line
  const askedAt = Date.now()
  wsSend({ type: FRAME.PING })
  return window.setTimeout(() => {
    if (line.socket !== socket || !isOpen()) endProbe(null)
    else if (probe && Date.now() - askedAt > ms + PROBE_OVERRUN_MS) probe.timer = ask(ms)
    else {
      endProbe(false)
      dropDeadSocket()
    }
  }, ms)
}

function endProbe(alive: boolean | null): void {
  if (!probe) return
  const { timer, waiters } = probe
  probe = null
  clearTimeout(timer)
  for (const waiter of waiters) attempt('probe', () => waiter(alive))
}
