/**
 * How far this page got in the cloud's numbered reply frames, so that a reply goes on where the line dropped.
 * Nothing is stored: a reload or a second tab is a new instance and relies on the full history.
 */

import { attempt } from '@/util/attempt'
import { randomHex } from '@/util/marks'
import { RESUME, RESUME_QUERY } from '@/wire/fields-resume'
import type { Down, DownFrame } from '@/wire/types'

let instance = ''
/** Names this instance's replay slot in the cloud; the cursor counts within it. */
let epoch = ''
let cursor = 0
let lastRxAt = 0
let spokeAt = 0
let onGap = () => {}

/** The resume part of the socket's address. */
export function resumeQuery(): string {
  instance ||= `w${randomHex()}`
  let query = `${RESUME_QUERY.id}=${instance}`
  if (epoch) query += `&${RESUME_QUERY.ep}=${encodeURIComponent(epoch)}&${RESUME_QUERY.seq}=${cursor}`
  // Replayed speech must not talk over somebody who has spoken since.
  if (spokeAt > lastRxAt) query += `&${RESUME_QUERY.quiet}=1`
  return query
}

/** For a socket that was opened before this module was here, under a name of its own. */
export function resumeAs(name: string): void {
  instance = name
}

/** Sees every message. False when it ends here: a header, or the replay of a frame that we already have. */
export function resumeTake(frame: DownFrame | null): boolean {
  lastRxAt = Date.now()
  if (frame?.type === RESUME) {
    takeHeader(frame)
    return false
  }
  if (!epoch || typeof frame?.rs !== 'number') return true
  if (frame.rs <= cursor) return !frame.replay
  cursor = frame.rs
  return true
}

/** `callback` runs when the cloud cannot replay, before the full history arrives. */
export function onResumeGap(callback: () => void): void {
  onGap = callback
}

export function noteUserSpoke(): void {
  spokeAt = Date.now()
}

/** When the user last spoke, typed, sent a file or interrupted; 0 for never. */
export function userSpokeAt(): number {
  return spokeAt
}

function takeHeader({ ep, rs = 0, gap }: Down<'resume'>): void {
  if (ep) {
    if (gap || ep !== epoch) cursor = rs
    epoch = ep
  }
  if (gap) attempt('resume-gap', onGap)
}
