/** The spoken replies of the open thread that came live, by turn. Each stands in the log until its entry takes over. */

import { activeBrain } from '@/net/active-brain'
import { connEpoch } from '@/net/conn-epoch'
import { ensureCtx } from '@/ui/audio-context'
import { stamp } from '@/ui/bubble'
import { leave, reside } from '@/ui/log-patch'
import { SFX } from '@/ui/sfx'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { audioBytes, capBytes } from '@/util/audio-cap'
import { sameThread } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { createOtherThreadVoice } from '@/util/other-thread-voice'
import type { PlayerEntry } from '@/util/player-queue'
import { sameReplyRid } from '@/util/reply-rid'
import { onThreadCleared } from '@/util/thread-cleared'
import { rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import type { ThreadId, TurnId } from '@/wire/types'
import { voiceQuiet } from '../chat-shown'
import { addLive, hist, patchLocalVoice } from '../thread'
import { addVoiceBubble } from './bubble'
import { deps } from './deps'
import { endReply } from './ending'
import { resumeReply, type Sentence } from './intake'
import { dropPieces, isStuck, newTape, playReply, stopReply, type Tape } from './schedule'
import { player } from './sources'
import { forgetSilencing, SPK, speechInterrupted } from './stop'

export interface LiveReply extends PlayerEntry, Tape {
  r: 'cc'
  turn: string
  brain: ThreadId
  rid?: string
  startedAt: number
  /** When it last grew. */
  _at: number
  h: VoiceBubble
  time: HTMLElement
  /** The files of its sentences. */
  urls: string[]
  txt: string
  /** The sum of the lengths that the cloud has named. */
  toldSec: number
  /** The one that is arriving as PCM. */
  sentence: Sentence
  /** The page only keeps its record: the shell plays it, or the cloud asked for silence. */
  nativePlayback: boolean
  /** It came over the shell's line, and only that one's gap concerns it. */
  viaNative: boolean
  /** Nobody was looking when it began. */
  quiet: boolean
  /** It has given up its claim on the player and is stored; that can happen before the cloud has `closed` it. */
  ended: boolean
  closed: boolean
  /** The entry that its bubble shows. */
  historyEntry?: HistEntry
  /** That entry was written by this reply, and holds nothing else. */
  stored?: boolean
}

const LIVES_MAX = 40
const GROWING_MS = 6000
/** Some minutes of speech. */
const LIVE_AUDIO_CAP = 24 * 1024 * 1024

export const lives = new Map<string, LiveReply>()
/** The cloud may say a thing twice after a reconnect. */
export const seenUrls = new Set<string>()
export const endedTurns = new Set<string>()
export const OTV = createOtherThreadVoice({ pushHist: keepOnce, patch: patchLocalVoice })

onWipe('what the log has drawn', () => {
  retire(allLives())
  for (const book of [seenUrls, endedTurns, OTV]) book.clear()
})

export function allLives(): LiveReply[] {
  return [...lives.values()]
}

export function getLive(turn: TurnId, nativePlayback: boolean, viaNative: boolean): LiveReply {
  const reply = lives.get(String(turn)) ?? openLive(String(turn), nativePlayback)
  reply.viaNative ||= viaNative
  reply._at = Date.now()
  return reply
}

/** A reply on screen is growing right now; half a one that a sleep left behind is not. */
export function liveBusy(): boolean {
  return allLives().some(({ ended, h, _at }) => !ended && h.el.isConnected && Date.now() - _at < GROWING_MS)
}

/** Turn numbers start again when the cloud restarts. What is kept under this one would swallow the new reply. */
export function forgetReusedTurn(turn: TurnId): void {
  const root = rootTurn(turn)
  retire(allLives().filter((reply) => rootTurn(reply.turn) === root))
  for (const ended of endedTurns) if (rootTurn(ended) === root) endedTurns.delete(ended)
  OTV.forgetTurn(root)
  forgetSilencing(root)
}

/** Frames were lost for good, and no end will come for these replies. The full history tells what they said. */
export function retireGapLives(viaNative: boolean): void {
  const isWhole = ({ closed, historyEntry }: LiveReply) => closed || Boolean(historyEntry?.seq)
  retire(allLives().filter((reply) => !isWhole(reply) && reply.viaNative === viaNative))
}

export function retireNativeLives(): void {
  retireGapLives(true)
}

onThreadCleared((thread) => retire(allLives().filter(({ brain }) => sameThread(brain, thread))))

/** A filler is no part of the conversation: once it is over, it goes with the next change of the log. */
export function dismissUnstored(): void {
  retire(allLives().filter((reply) => reply.closed && !reply.historyEntry && !player.holds(reply)))
}

/** A full history drops the entry of a reply that was stored before its end. What still speaks stays on screen. */
export function keepUnfinished(): void {
  for (const reply of allLives()) {
    const { closed, historyEntry } = reply
    if (closed || !historyEntry || historyEntry.seq || hist.includes(historyEntry)) continue
    Object.assign(reply, { historyEntry: undefined, stored: false })
    show(reply)
  }
}

/** Nothing is stored, and a bubble without an entry goes. */
export function retire(replies: LiveReply[]): void {
  // All of them first, or the one that leaves the player would hand it to the next.
  replies.forEach(stopReply)
  for (const reply of replies) {
    reply.ended = reply.closed = true
    lives.delete(reply.turn)
    player.done(reply)
    leave(reply.h.bubble)
    leave(reply.time)
  }
  if (replies.length > 0) SPK.sync()
}

function openLive(turn: string, nativePlayback: boolean): LiveReply {
  const quiet = !nativePlayback && voiceQuiet()
  if (!nativePlayback && !speechInterrupted(turn)) {
    deps.ensureSession()
    SFX.receive()
    // A new context takes its time to start, and can do that while the bubble is drawn.
    if (!quiet) ensureCtx()
  }
  const startedAt = Date.now()
  const reply: LiveReply = {
    ...newTape(),
    r: 'cc',
    turn,
    brain: activeBrain,
    startedAt,
    _at: startedAt,
    h: addVoiceBubble('cc', true),
    time: stamp('cc', startedAt),
    urls: [],
    txt: '',
    toldSec: 0,
    sentence: { line: connEpoch, sec: 0, open: false },
    nativePlayback,
    viaNative: false,
    quiet,
    stopped: false,
    ended: false,
    closed: false,
    play: () => playReply(reply),
    isStuck: () => isStuck(reply),
    end: () => reply.ended || endReply(reply),
  }
  reply.h.live = {
    // What the cloud has numbered is complete, whether or not its end reached us.
    streaming: () => !reply.closed && !reply.historyEntry?.seq,
    resume() {
      forgetSilencing(turn)
      resumeReply(reply, true)
    },
  }
  show(reply)
  lives.set(turn, reply)
  retire(allLives().slice(0, -LIVES_MAX))
  capLiveAudio()
  return reply
}

function show({ h, time, brain }: LiveReply): void {
  for (const el of [h.bubble, time]) reside(el, 'here', brain)
}

/** The history may have been faster. */
function keepOnce(entry: HistEntry): boolean {
  if (hist.some((one) => sameReplyRid(one, entry))) return false
  addLive(entry)
  return true
}

function capLiveAudio(): void {
  const liveAudioBytes = ({ bufs }: LiveReply) => bufs.reduce((sum, { buffer }) => sum + audioBytes(buffer), 0)
  const isIdle = (reply: LiveReply) => (reply.ended || reply.stopped) && !player.holds(reply)
  capBytes(allLives(), LIVE_AUDIO_CAP, liveAudioBytes, isIdle, dropPieces)
}
