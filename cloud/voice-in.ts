/** Voice messages as they come in: `audio_start`, the bytes, `audio_end`. A line carries one at a time. */

import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import type { Fields } from './service'
import { type Line, tell } from './socket/line'
import { type Account, threadNamed } from './store'
import { acknowledge } from './turns'
import { isSilent, recognise, type Segment, transcriptOf } from './voice-in/recognise'

export interface OpenUpload {
  start: Fields
  chunks: Buffer[]
}

/** The segments of one utterance, which wait until the device says that the person has finished. */
export interface HeldGroup {
  segments: Segment[]
  released: AbortController
}

const GROUP_PATIENCE_MS = 30_000

export function startAudio(line: Line, start: Fields): void {
  if (line.upload) line.noteMixed('a message began inside another')
  line.upload = { start, chunks: [] }
}

export function takeAudio(line: Line, bytes: Buffer): void {
  if (line.upload) line.upload.chunks.push(bytes)
  else line.noteMixed('sound outside a message')
}

export function endAudio(line: Line, { clientMessageId }: Fields): void {
  const { account, upload, instance: from } = line
  if (!upload || upload.start.clientMessageId !== clientMessageId) {
    line.noteMixed('the end of a message that is not open')
    return
  }
  line.upload = undefined
  const { start, chunks } = upload
  const brain = threadNamed(start.brain ?? account.activeThread)
  const cmid = asText(clientMessageId)
  const segment = { start, brain, cmid, from, pcm: Buffer.concat(chunks) }
  const group = asText(start.utteranceGroupId)

  if (!acknowledge(line, brain, cmid)) {
    const known = account.entries.find((entry) => entry.cmid === cmid)
    if (known) line.send(transcriptOf(known))
  } else if (isSilent(segment.pcm) && !start.files) line.send({ type: FRAME.NOINPUT, brain, clientMessageId: cmid })
  else if (group) hold(line, group, segment)
  else recognise(account, [segment])
}

export function endGroup(line: Line, { utteranceGroupId }: Fields): void {
  // A segment that the device has called off gets no end of its own.
  if (line.upload?.start.utteranceGroupId === utteranceGroupId) line.upload = undefined
  recognise(line.account, release(line, asText(utteranceGroupId)))
}

/** Whoever writes has finished speaking, and what was said is answered first. */
export function endSpeech(line: Line, thread: ThreadId): void {
  for (const [id, { segments }] of line.account.heldGroups) {
    const [first] = segments
    if (first?.from === line.instance && first.brain === thread) recognise(line.account, release(line, id))
  }
}

/** What the person had not finished saying when they hung up is not answered. */
export function endCall(line: Line): void {
  line.upload = undefined
  for (const [id, { segments }] of line.account.heldGroups) {
    if (segments[0]?.from !== line.instance) continue
    for (const { from, brain, cmid } of release(line, id)) {
      tell(from, { type: FRAME.NOINPUT, brain, clientMessageId: cmid, reason: 'hangup' })
    }
  }
}

/** After a restart: what was acknowledged is kept, though nobody waits for the rest of it any more. */
export function recogniseHeld(account: Account): void {
  for (const id of account.heldGroups.keys()) recognise(account, release({ account }, id))
}

function hold(line: Line, id: string, segment: Segment): void {
  const { account } = line
  const group = account.heldGroups.get(id) ?? { segments: [], released: new AbortController() }
  account.heldGroups.set(id, group)
  if (group.segments.push(segment) === 1) {
    account.clock.after(GROUP_PATIENCE_MS, () => recognise(account, release(line, id)), group.released.signal)
  }
  line.send({ type: FRAME.VOICE_HELD, brain: segment.brain, clientMessageId: segment.cmid })
}

function release({ account: { heldGroups } }: Pick<Line, 'account'>, id: string): Segment[] {
  const group = heldGroups.get(id)
  heldGroups.delete(id)
  group?.released.abort()
  return group?.segments ?? []
}
