/**
 * Finds the socket that looks open and is dead. A slow line is no dead one: every frame that arrives is a sign of life,
 * and so are bytes that had to wait and have left. Silence counts only while the page was awake to hear: after a freeze
 * the line is asked, never judged.
 */

import { attempt } from '@/util/attempt'
import { FRAME } from '@/wire/frames'
import { connect, dropDeadSocket } from './connect'
import { getBufferedAmount, isOpen, line, listeners } from './line'
import { wsSend } from './send'

/** True: alive. False: dead, and about to be replaced. Null: no verdict, there is no such socket any more. */
type ProbeListener = (alive: boolean | null) => void

const HEARTBEAT_MS = 20_000
/** A tick this long after the last one means that the page was frozen in between. */
const FROZEN_GAP_MS = 2 * HEARTBEAT_MS
const DEAD_AFTER_MS = 45_000
const PATIENCE_MAX = 4
/** Of a line that is slow, and alive. A probe gives what the line was handed that much time to leave. */
const SLOW_BYTES_PER_MS = 8
/** But no more than this: however long a recording takes to leave, the cloud's dashboards come in between. */
const LEAVING_MAX_MS = 15_000
const PROBE_MS = 5000
/** A probe's timer that fires later than this has slept through its window. */
const PROBE_OVERRUN_MS = 3000

let heartbeat = 0
let lastTickAt = 0
let lastLifeAt = 0
let probe: { timer: number; waiters: ProbeListener[] } | null = null
/** This socket's pings, in their order, and how much had been written by then. */
const unanswered: { written: number; onAnswer(): void; onLost(): void }[] = []
/** How much of what was written is known to have arrived. */
let arrived = 0
/**
 * The first history is long, and nobody sees how much of it has come. From `ready` until it is here, only the heartbeat
 * judges. The line that takes over then gets more time, or a slow one would begin with it again and again.
 */
let awaitsHistory = false
let patience = 1
let buffered = { waiting: 0, left: 0 }

export function startHeartbeat(): void {
  stopWatching()
  awaitsHistory = false
  arrived = line.written
  hasWritten()
  lastTickAt = lastLifeAt = Date.now()
  heartbeat = window.setInterval(tick, HEARTBEAT_MS)
}

export function stopWatching(): void {
  clearInterval(heartbeat)
  endProbe(null)
}

export function noteSignOfLife(type?: string): void {
  if (type === FRAME.READY) awaitsHistory = true
  if (type === FRAME.HISTORY) {
    awaitsHistory = false
    patience = 1
  }
  lastLifeAt = Date.now()
  endProbe(true)
}

export function notePong(): void {
  const ping = unanswered.shift()
  if (!ping) return
  arrived = ping.written
  attempt('pong', ping.onAnswer)
}

/** Runs `onAnswer` when the cloud has everything that was sent on this socket so far; `onLost`, when the socket dies. */
export function askBehind(onAnswer = () => {}, onLost = () => {}): void {
  if (wsSend({ type: FRAME.PING })) unanswered.push({ written: line.written, onAnswer, onLost })
  else onLost()
}

/** The socket has been let go. */
export function forgetPings(): void {
  for (const { onLost } of unanswered.splice(0)) attempt('pong', onLost)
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
  probe ??= { timer: ask((ms > 0 ? ms : PROBE_MS) + leavingMs()), waiters: [] }
  probe.waiters.push(onResult)
  return true
}

/** The network was gone, or the page slept. What was on its way then may never come, and is not waited for. */
export function probeAfterGap(): void {
  awaitsHistory = false
  probeAlive()
}

function tick(): void {
  if (!listeners.wanted()) return
  const now = Date.now()
  const wasFrozen = now - lastTickAt > FROZEN_GAP_MS
  lastTickAt = now
  if (wasFrozen) {
    lastLifeAt = now
    probeAfterGap()
  }
  if (!isOpen()) {
    void connect()
    return
  }
  if (hasWritten()) lastLifeAt = now
  askBehind()
  if (now - lastLifeAt <= patience * DEAD_AFTER_MS) return
  if (awaitsHistory) patience = Math.min(2 * patience, PATIENCE_MAX)
  dropDeadSocket()
}

/** Pings, and returns the timer that judges the silence. */
function ask(ms: number): number {
  const { socket } = line
  const askedAt = Date.now()
  hasWritten()
  askBehind()
  return window.setTimeout(() => {
    if (line.socket !== socket || !isOpen()) endProbe(null)
    else if (hasWritten()) noteSignOfLife()
    else if (probe && (awaitsHistory || Date.now() - askedAt > ms + PROBE_OVERRUN_MS)) probe.timer = ask(ms)
    else {
      endProbe(false)
      dropDeadSocket()
    }
  }, ms)
}

/** The device buffers some of it where nobody sees it leave. */
function leavingMs(): number {
  return Math.min((line.written - arrived) / SLOW_BYTES_PER_MS, LEAVING_MAX_MS)
}

/** Whether some have left since the last look, while others had to wait. What the device itself has room for proves nothing. */
function hasWritten(): boolean {
  const waiting = getBufferedAmount()
  const left = line.written - waiting
  const progress = Math.min(buffered.waiting, waiting) > 0 && left > buffered.left
  buffered = { waiting, left }
  return progress
}

function endProbe(alive: boolean | null): void {
  if (!probe) return
  const { timer, waiters } = probe
  probe = null
  clearTimeout(timer)
  for (const waiter of waiters) attempt('probe', () => waiter(alive))
}
