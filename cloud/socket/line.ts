/** Who gets a frame. A line is one socket; an instance is one running app, which outlives its lines. */

import type { IncomingMessage } from 'node:http'
import type { WebSocket } from 'ws'
import { FRAME } from '@/wire/frames'
import type { DownFrame, DownName, ThreadId } from '@/wire/types'
import type { Account } from '../store'
import type { OpenUpload } from '../voice-in'

export interface Line {
  socket: WebSocket
  request: IncomingMessage
  account: Account
  instance: Instance
  /** Aborted when the line has ended, for whatever reason. */
  ended: AbortController
  /** The device wants entries that hold nothing but work steps, too. */
  wantsWork: boolean
  visible: boolean
  /** What the device shows; absent while it has not said. */
  view?: string
  /** It asked for a dashboard a moment ago. */
  justPulled: boolean
  /** The voice message that is coming in. */
  upload?: OpenUpload
  send(frame: DownFrame): void
  noteMixed(how: string): void
}

export interface Instance {
  line?: Line
  /** The line that ended last. */
  leftBy?: Line
  /** Absent for an app that did not ask to be resumed. */
  slot?: Slot
}

/** The end of what an instance was told of replies, kept for the case that its line dropped. */
export interface Slot {
  epoch: string
  lastStamp: number
  kept: DownFrame[]
}

const KEPT_FRAMES_MAX = 400

const STAMPED: ReadonlySet<DownName> = new Set([
  FRAME.REPLY_START,
  FRAME.CCTEXT,
  FRAME.VOICE_CHUNK,
  FRAME.VOICE_PCM_END,
  FRAME.VOICE_END,
  FRAME.FILE,
  FRAME.REPLY_END,
])

/** To one app. The frames of a reply wait for it while its line is down; all others are lost. */
export function tell({ line, slot }: Instance, frame: DownFrame): void {
  const told = slot && STAMPED.has(frame.type) ? stampAndKeep(slot, frame) : frame
  line?.send(told)
}

/** To every device of the account. */
export function announce(account: Account, frame: DownFrame): void {
  for (const instance of account.instances.values()) tell(instance, frame)
}

/** To the devices on which somebody is looking at `thread`. */
export function showLive(account: Account, thread: ThreadId, frame: DownFrame): void {
  for (const line of linesOf(account)) if (isWatching(line, thread)) line.send(frame)
}

export function isWatching({ visible, view }: Line, thread: ThreadId): boolean {
  return visible && (view === undefined || view === thread)
}

export function linesOf(account: Account): Line[] {
  return [...account.instances.values()].flatMap(({ line }) => line ?? [])
}

/** With a code the other end learns why; without one the line is cut, as by a bad network. */
export function hangUp(line: Line, code?: number, reason?: string): void {
  line.ended.abort()
  if (code) line.socket.close(code, reason)
  else line.socket.terminate()
}

function stampAndKeep(slot: Slot, frame: DownFrame): DownFrame {
  const stamped = { ...frame, rs: ++slot.lastStamp }
  slot.kept.push(stamped)
  if (slot.kept.length > KEPT_FRAMES_MAX) slot.kept.shift()
  return stamped
}
