/**
 * Sounds a live reply. Each piece is put on the audio clock exactly where the one before it ends, ahead of time, so
 * that neither a join nor a busy page can be heard.
 */

import { ctxRunning, ctxRunsSoon, ensureCtx } from '@/ui/audio-context'
import { armSilencer } from '@/ui/silencer'
import { attempt } from '@/util/attempt'
import type { LiveReply } from './book'
import { player, startSource, stopSource } from './sources'

export interface Piece {
  /** The index of its sentence among the reply's files. */
  sentence: number
  /** Undefined while it is being fetched, null when that failed. */
  buffer: AudioBuffer | null | undefined
  /** When its frame came, by `performance.now`. */
  cameAt: number
}

/** A reply's sound, and how far it has been played. */
export interface Tape {
  bufs: Piece[]
  /** The first piece that has not sounded to its end, and the first that is not on the clock. */
  playIdx: number
  nextIdx: number
  sources: Set<AudioBufferSourceNode>
  /** Where on the audio clock the last scheduled piece ends. */
  endsAt: number
  /** From a piece's arrival to its sound, at the start and after running dry. */
  leadSec: number
  /** The first sentence of which some sound is missing here; infinite while none is. */
  lostFrom: number
  /** Files are decoded one after the other. */
  decChain: Promise<void>
}

/**
 * The usual lead covers a task of 80 ms while pieces come just in time. What the piece has waited already, for a new
 * context or for its file, counts towards it. Each time a sentence runs dry the lead grows, so that a line slower than
 * speech gives phrases, and not syllables.
 */
const LEAD_SEC = 0.12
const LEAD_GROWTH = 3
const MOST_LEAD_SEC = 2
/** The page sees the audio clock a little late. */
const LEAST_LEAD_SEC = 0.06
/** Any closer to now, and the start may be missed. */
const MARGIN_SEC = 0.005

export function newTape(): Tape {
  return {
    bufs: [],
    playIdx: 0,
    nextIdx: 0,
    sources: new Set(),
    endsAt: 0,
    leadSec: LEAD_SEC,
    lostFrom: Infinity,
    decChain: Promise.resolve(),
  }
}

/** A reply that was walked in on begins later. */
export function holdsStart({ bufs }: Tape): boolean {
  return bufs[0]?.sentence === 0
}

/** What has sounded of a sentence, in whole pieces. */
export function heardSecOf({ bufs, playIdx }: Tape, sentence: number): number {
  const heard = bufs.slice(0, playIdx).filter((piece) => piece.sentence === sentence)
  return heard.reduce((sum, { buffer }) => sum + (buffer?.duration ?? 0), 0)
}

export function hasUnplayed({ playIdx, bufs }: Tape): boolean {
  return playIdx < bufs.length
}

/** A finished reply that was never given the sound does not count: only a tap will play it. */
export function hasMoreToSay(reply: LiveReply): boolean {
  const loading = reply.bufs.some(({ buffer }) => buffer === undefined)
  return !reply.stopped && (reply.phase === 'open' || player.holds(reply) || loading)
}

/** It has played all it has, and was never closed. On a clock that looks like any pause, so no clock is asked. */
export function isStuck(reply: LiveReply): boolean {
  return reply.stopped || (reply.phase === 'open' && reply.bufs.length > 0 && !hasUnplayed(reply))
}

export function noteLoss(tape: Tape, sentence: number): void {
  tape.lostFrom = Math.min(tape.lostFrom, sentence)
}

/** For the reply that has the player: whenever it gets it, a piece arrives, or one ends. */
export function playReply(reply: LiveReply): void {
  if (reply !== player.cur || reply.stopped) return
  for (let piece = reply.bufs[reply.nextIdx]; piece; piece = reply.bufs[++reply.nextIdx]) {
    if (piece.buffer === undefined) break
    if (piece.buffer === null) continue
    const ctx = ensureCtx()
    if (ctx && ctxRunning()) schedule(reply, piece, piece.buffer)
    else {
      void waitForContext(reply)
      break
    }
  }
  if (reply.sources.size > 0) return

  reply.playIdx = reply.nextIdx
  reply.h.setPlaying(false)
  if (hasUnplayed(reply) || (reply.phase === 'open' && !player.waiting())) return
  reclaim(reply)
}

/** Ends the reply where it is, so that the next one can sound. */
export function reclaim(reply: LiveReply): void {
  attempt('playback', reply.end)
  player.done(reply)
}

export function stopReply(reply: LiveReply): void {
  reply.stopped = true
  if (reply.sources.size > 0) reply.h.setPlaying(false)
  reply.sources.forEach(stopSource)
  reply.sources.clear()
  reply.nextIdx = reply.playIdx
}

/** Its files still have the sound. */
export function dropPieces(reply: LiveReply): void {
  Object.assign(reply, { bufs: [], playIdx: 0, nextIdx: 0, lostFrom: 0 })
}

function schedule(reply: LiveReply, piece: Piece, buffer: AudioBuffer): void {
  const index = reply.nextIdx
  const before = [...reply.sources].at(-1)
  const when = (now: number) => {
    if (before && reply.endsAt >= now + MARGIN_SEC) return reply.endsAt
    const ranDry = reply.bufs[index - 1]?.sentence === piece.sentence
    if (ranDry) reply.leadSec = Math.min(LEAD_GROWTH * reply.leadSec, MOST_LEAD_SEC)
    const waitedSec = (performance.now() - piece.cameAt) / 1000
    return now + Math.max(LEAST_LEAD_SEC, reply.leadSec - waitedSec)
  }
  const begun = startSource(buffer, when, () => {
    if (begun) reply.sources.delete(begun.source)
    reply.playIdx = Math.max(reply.playIdx, index + 1)
    playReply(reply)
  })
  if (!begun) {
    noteLoss(reply, piece.sentence)
    return
  }

  // Left to end by itself, a piece at another rate than the context's overlaps the next by a sample, which clicks.
  before?.stop(begun.at)
  reply.sources.add(begun.source)
  reply.endsAt = begun.at + buffer.duration
  armSilencer()
  // Its length is not known yet, so there is no head to show: the whole track is sound.
  reply.h.setPlaying(true)
  reply.h.setRatio(1)
  if (!document.hidden) reply.h.markRead()
}

/** Started in a context that does not run, a piece would be silent, never end, and look played. */
async function waitForContext(reply: LiveReply): Promise<void> {
  if (await ctxRunsSoon()) playReply(reply)
  else if (reply.sources.size === 0) player.done(reply)
}
