/** Picking up after a dropped line: finds the instance that a new line belongs to, and replays what it missed. */

import { randomUUID } from 'node:crypto'
import { RESUME_QUERY } from '@/wire/fields-resume'
import { FRAME } from '@/wire/frames'
import type { DownFrame } from '@/wire/types'
import type { Account } from '../store'
import { hangUp, type Instance, type Line } from './line'

const INSTANCE_KEPT_MS = 5 * 60_000

export function instanceFor(account: Account, query: URLSearchParams): Instance {
  const id = query.get(RESUME_QUERY.id)
  const known = id ? account.instances.get(id) : undefined
  return known ?? (id ? { slot: { epoch: randomUUID(), lastStamp: 0, kept: [] } } : {})
}

/** Makes `line` the way to its instance, until it ends. */
export function attach(line: Line, query: URLSearchParams): void {
  const { account, instance } = line
  const id = query.get(RESUME_QUERY.id) || randomUUID()
  // An app has one line. If an older one still looks open from here, it is dead.
  if (instance.line) hangUp(instance.line)
  instance.line = line
  account.instances.set(id, instance)

  line.ended.signal.addEventListener('abort', () => {
    instance.line = undefined
    instance.leftBy = line
    account.clock.after(INSTANCE_KEPT_MS, () => {
      const kept = account.instances.get(id)
      if (!kept?.line && kept?.leftBy === line) account.instances.delete(id)
    })
  })
}

/** The header, then the frames above the app's cursor; or the word that they cannot be had. */
export function replayMissed(line: Line, query: URLSearchParams): void {
  const { slot } = line.instance
  if (!slot) return
  const epoch = query.get(RESUME_QUERY.ep)
  const cursor = Number(query.get(RESUME_QUERY.seq))
  const lastForgotten = slot.lastStamp - slot.kept.length
  const continues = epoch === slot.epoch && cursor >= lastForgotten
  const missed = continues ? slot.kept.slice(cursor - lastForgotten) : []
  const gap = epoch !== null && !continues

  line.send({ type: FRAME.RESUME, ep: slot.epoch, rs: slot.lastStamp, n: missed.length, ...(gap && { gap }) })
  const quiet = query.has(RESUME_QUERY.quiet)
  for (const frame of missed) line.send({ ...asReplayed(frame, quiet), replay: 1 })
}

/** PCM is not kept, so a missed sentence comes as its file; silent for somebody who has spoken since. */
function asReplayed(frame: DownFrame, quiet: boolean): DownFrame {
  if (frame.type !== FRAME.VOICE_PCM_END && frame.type !== FRAME.VOICE_CHUNK) return frame
  const { turn, seq = 0, url, text, brain, rs } = frame
  return { type: FRAME.VOICE_CHUNK, turn, seq, url, text, brain, rs, ...(quiet && { quiet: 1 }) }
}

/** The next line of this instance will find a gap. */
export function forgetSlot({ slot }: Instance): void {
  if (!slot) return
  slot.epoch = randomUUID()
  slot.kept = []
}
