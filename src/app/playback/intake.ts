/**
 * Takes in what arrives of a live reply. A sentence comes as PCM and then as a file, or as a file alone. The file
 * makes up for PCM that did not arrive: it is played from the point where the PCM broke off.
 */

import { connEpoch } from '@/net/conn-epoch'
import { ensureCtx, f32toBuf } from '@/ui/audio-context'
import type { LiveReply } from './book'
import { fetchSound } from './clip'
import { chaining, SPK, speechInterrupted } from './gate'
import { hasUnplayed, holdsStart, noteLoss, type Piece } from './schedule'
import { player } from './sources'

export interface Sentence {
  /** Begun, and its file has not been named yet. */
  open: boolean
  rate?: number
  /** Where its words begin in the reply's. */
  textFrom?: number
  /** How much of it came as PCM. */
  sec: number
  /** The connection on which its PCM began. Pieces on another come after a hole, and are no use. */
  line: number | null
}

/** A finished sentence as the cloud names it. */
interface Spoken {
  url?: string
  text?: string
  durSec?: number
}

const DEFAULT_RATE_HZ = 24_000
/** The cloud rounds lengths to a tenth of a second. */
const ROUNDING_SEC = 0.06

export function beginPcm(reply: LiveReply, rate: number | undefined, text: string | undefined): void {
  reply.sentence = { open: true, rate, textFrom: reply.txt.length, sec: 0, line: connEpoch }
  addText(reply, text)
}

export function addPcmChunk(reply: LiveReply, samples: Float32Array): void {
  const { sentence, urls } = reply
  if (sentence.line !== connEpoch) return
  const buffer = listens(reply) ? f32toBuf(samples, sentence.rate || DEFAULT_RATE_HZ) : null
  if (!buffer) {
    noteLoss(reply, urls.length)
    return
  }
  reply._at = Date.now()
  sentence.sec += buffer.duration
  reply.bufs.push({ sentence: urls.length, buffer, cameAt: performance.now() })
  offer(reply)
}

/** The file of the sentence that came as PCM. */
export function addPcmUrl(reply: LiveReply, spoken: Spoken): void {
  const { sentence, urls } = reply
  if (sentence.line !== connEpoch) addFile(reply, spoken.url, urls.length, sentence.sec)
  else if ((spoken.durSec ?? 0) > sentence.sec + ROUNDING_SEC) noteLoss(reply, urls.length)
  endSentence(reply, spoken, true)
}

export function addChunk(reply: LiveReply, spoken: Spoken): void {
  addFile(reply, spoken.url, reply.urls.length, reply.sentence.sec)
  endSentence(reply, spoken, reply.sentence.open)
}

/** A sentence that the page must not sound. */
export function addNativeChunk(reply: LiveReply, spoken: Spoken): void {
  noteLoss(reply, reply.urls.length)
  endSentence(reply, spoken, reply.sentence.open)
}

/**
 * Goes on where it was stopped or held back, and fetches what it has missed. A tap can also mean "again", and what was
 * said before the user walked in belongs to both an unheard reply and a repeated one.
 */
export function resumeReply(reply: LiveReply, tapped = false): void {
  const { urls } = reply
  const again = tapped && !hasUnplayed(reply)
  const lostFrom = !holdsStart(reply) && (again || reply.h.isUnread()) ? 0 : reply.lostFrom
  Object.assign(reply, { stopped: false, quiet: false, lostFrom: Infinity })
  if (lostFrom <= urls.length) {
    reply.bufs = reply.bufs.filter(({ sentence }) => sentence < lostFrom)
    Object.assign(reply.sentence, { line: null, sec: 0 })
    reply.playIdx = Math.min(reply.playIdx, reply.bufs.length)
    for (let at = lostFrom; at < urls.length; at++) addFile(reply, urls[at], at, 0)
  } else if (again) reply.playIdx = 0
  reply.nextIdx = reply.playIdx
  if (hasUnplayed(reply)) player.request(reply)
}

/** Whether its sound is wanted. */
export function listens({ quiet, stopped, turn }: LiveReply): boolean {
  return !quiet && !stopped && !speechInterrupted(turn)
}

/** The slot is taken at once, so that sentences keep their order however long each takes. There is no second try. */
function addFile(reply: LiveReply, url: string | undefined, sentence: number, fromSec: number): void {
  if (!url || !listens(reply)) {
    noteLoss(reply, sentence)
    return
  }
  const piece: Piece = { sentence, buffer: undefined, cameAt: performance.now() }
  reply.bufs.push(piece)
  ensureCtx()
  reply.decChain = reply.decChain.then(async () => {
    const sound = listens(reply) ? await fetchSound(url) : null
    piece.buffer = sound instanceof AudioBuffer && listens(reply) ? restOf(sound, fromSec) : null
    if (!piece.buffer && reply.bufs.includes(piece)) noteLoss(reply, sentence)
    offer(reply)
  })
}

function restOf(sound: AudioBuffer, fromSec: number): AudioBuffer | null {
  const from = Math.round(fromSec * sound.sampleRate)
  return from === 0 ? sound : f32toBuf(sound.getChannelData(0).subarray(from), sound.sampleRate)
}

/** `mayBeKnown`: its words may have come when it began. */
function endSentence(reply: LiveReply, { url, text = '', durSec = 0 }: Spoken, mayBeKnown: boolean): void {
  Object.assign(reply.sentence, { open: false, sec: 0 })
  if (url) reply.urls.push(url)
  if (url && durSec > 0) reply.toldSec += durSec
  if (!reply.historyEntry) reply.h.setUrls(reply.urls)
  if (!(mayBeKnown && reply.txt.includes(text))) addText(reply, text)
  showLength(reply)
}

function addText(reply: LiveReply, text = ''): void {
  reply.txt += text
  if (!reply.historyEntry?.seq) reply.h.appendText(text)
}

function offer(reply: LiveReply): void {
  showLength(reply)
  if (player.cur === reply || (!chaining && SPK.mayAuto(reply.turn))) player.request(reply)
}

function showLength({ h, bufs, toldSec, historyEntry }: LiveReply): void {
  const decodedSec = bufs.reduce((sum, { buffer }) => sum + (buffer?.duration ?? 0), 0)
  h.showDur(Math.max(decodedSec, toldSec, historyEntry?.durSec ?? 0))
}
