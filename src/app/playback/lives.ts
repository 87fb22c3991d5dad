/** The spoken replies of the open thread that came live. Each stands in the log until its entry takes over. */

import { activeBrain } from '@/net/active-brain'
import { ensureCtx } from '@/ui/audio-context'
import { stamp } from '@/ui/bubble'
import { entryOfBubble } from '@/ui/hist-tools'
import { reside } from '@/ui/log-patch'
import { SFX } from '@/ui/sfx'
import { wakeSilencer } from '@/ui/silencer'
import { audioBytes, capBytes } from '@/util/audio-cap'
import type { HistEntry } from '@/util/hist-entry'
import { onThreadCleared } from '@/util/thread-cleared'
import { rootTurn } from '@/util/turn-id'
import type { Timer } from '@/util/wait'
import type { TurnId } from '@/wire/types'
import { voiceQuiet } from '../chat-shown'
import { hist } from '../thread'
import { allLives, ccBubbles, endedTurns, type LiveReply, lives, OTV } from './book'
import { addVoiceBubble } from './bubble'
import { dropFetchable } from './clip'
import { deps } from './deps'
import { endReply, retire } from './ending'
import { isEntryOf, type Said } from './entries'
import { forgetSilencing, speechInterrupted } from './gate'
import { resumeReply } from './intake'
import { dropPieces, isStuck, newTape, playReply } from './schedule'
import { clearNativeReplay, player } from './sources'

const LIVES_MAX = 40
const GROWING_MS = 6000
const HIDDEN_MS = 5 * 60_000
/** Some minutes of speech. */
const LIVE_AUDIO_CAP = 24 * 1024 * 1024

let hiddenTimer: Timer | undefined

export function getLive(turn: TurnId, nativePlayback: boolean, viaNative: boolean): LiveReply {
  const reply = lives.get(String(turn)) ?? openLive(String(turn), nativePlayback)
  reply.viaNative ||= viaNative
  reply._at = Date.now()
  return reply
}

/** A reply on screen is growing right now; half a one that a sleep left behind is not. */
export function liveBusy(): boolean {
  return allLives().some(({ phase, h, _at }) => phase === 'open' && h.el.isConnected && Date.now() - _at < GROWING_MS)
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
  const isWhole = ({ phase, historyEntry }: LiveReply) => phase === 'closed' || Boolean(historyEntry?.seq)
  retire(allLives().filter((reply) => !isWhole(reply) && reply.viaNative === viaNative))
}

/** The call that the shell carried is over. */
export function retireNativeLives(): void {
  clearNativeReplay()
  retireGapLives(true)
}

onThreadCleared((thread) => retire(allLives().filter(({ brain }) => brain === thread)))

/** A filler is no part of the conversation: once it is over, it goes with the next change of the log. */
export function dismissUnstored(): void {
  const isOver = (reply: LiveReply) => reply.phase === 'closed' && !reply.historyEntry && !player.holds(reply)
  retire(allLives().filter(isOver))
}

/** A full history drops the entry of a reply that was stored before its end. What still speaks stays on screen. */
export function keepUnfinished(): void {
  for (const reply of allLives()) {
    const { phase, historyEntry } = reply
    if (phase === 'closed' || !historyEntry || historyEntry.seq || hist.includes(historyEntry)) continue
    reply.historyEntry = undefined
    show(reply)
  }
}

/** Behind a page that stays hidden, as through a night, decoded speech would only fill the memory. */
export function freeAudioWhileHidden(): void {
  clearTimeout(hiddenTimer)
  if (!document.hidden) return
  hiddenTimer = setTimeout(() => {
    dropFetchable()
    capLiveAudio(0)
  }, HIDDEN_MS)
}

function openLive(turn: string, nativePlayback: boolean): LiveReply {
  const quiet = !nativePlayback && voiceQuiet()
  if (!nativePlayback && !speechInterrupted(turn)) {
    deps.ensureSession()
    SFX.receive()
    // Both take their time to start, and can do that while the bubble is drawn.
    if (!quiet) {
      ensureCtx()
      wakeSilencer()
    }
  }
  const startedAt = Date.now()
  const { urls, text, heardSec } = OTV.take(activeBrain, turn)
  const beginning = { r: 'cc', brain: activeBrain, urls } as const
  const h = ccBubbles().findLast(({ bubble }) => isBeginning(entryOfBubble(bubble), beginning))
  const reply: LiveReply = {
    ...newTape(),
    ...beginning,
    turn,
    startedAt,
    _at: startedAt,
    h: h ?? addVoiceBubble('cc', true),
    historyEntry: h && entryOfBubble(h.bubble),
    time: stamp('cc', startedAt),
    txt: text,
    // Nobody has told the length of what was said behind another thread.
    toldSec: urls.length > 0 ? Number.NaN : 0,
    sentence: { line: null, sec: heardSec, open: false },
    nativePlayback,
    viaNative: false,
    quiet,
    stopped: false,
    phase: 'open',
    play: () => playReply(reply),
    isStuck: () => isStuck(reply),
    end() {
      if (reply.phase === 'open') endReply(reply)
    },
  }
  reply.h.live = {
    // What the cloud has numbered is complete, whether or not its end reached us.
    streaming: () => reply.phase !== 'closed' && !reply.historyEntry?.seq,
    resume() {
      forgetSilencing(turn)
      resumeReply(reply, true)
    },
  }
  if (text) reply.h.setText(text)
  if (!reply.historyEntry) show(reply)
  lives.set(turn, reply)
  retire(allLives().slice(0, -LIVES_MAX))
  capLiveAudio()
  return reply
}

/** The reply was left, and what was said until then is stored. The rest belongs into the same bubble. */
function isBeginning(entry: HistEntry | undefined, reply: Said): boolean {
  return !!entry && !entry.seq && isEntryOf(reply, entry)
}

function show({ h, time, brain }: LiveReply): void {
  for (const el of [h.bubble, time]) reside(el, 'here', brain)
}

function capLiveAudio(maxBytes = LIVE_AUDIO_CAP): void {
  const liveAudioBytes = ({ bufs }: LiveReply) => bufs.reduce((sum, { buffer }) => sum + audioBytes(buffer), 0)
  const isIdle = (reply: LiveReply) => (reply.phase !== 'open' || reply.stopped) && !player.holds(reply)
  capBytes(allLives(), maxBytes, liveAudioBytes, isIdle, dropPieces)
}
