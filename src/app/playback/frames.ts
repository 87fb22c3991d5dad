/** The frames of spoken replies: those of the open thread are sounded, all others only booked. */

import { t } from '@/i18n'
import { activeBrain, isOpenThread } from '@/net/active-brain'
import { ensureCtx } from '@/ui/audio-context'
import { announceReply, textBubble } from '@/ui/bubble'
import { leave, onLogChange, reside } from '@/ui/log-patch'
import { spokenText } from '@/ui/mdrender'
import { SFX } from '@/ui/sfx'
import type { HistEntry } from '@/util/hist-entry'
import { trimSet } from '@/util/misc'
import { b64Pcm16ToF32 } from '@/util/pcm'
import { bindLiveReplyRid, replyRid, sameReplyRid } from '@/util/reply-rid'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId, TurnId } from '@/wire/types'
import { voiceQuiet } from '../chat-shown'
import { beginSpeak } from '../head-status'
import { addLive, hist, noteNewReply, redrawEntries, renderThread } from '../thread'
import { allLives, endedTurns, handleOf, type LiveReply, lives, OTV, seenUrls } from './book'
import { fetchSound } from './clip'
import { deps } from './deps'
import { closeReply } from './ending'
import { addChunk, addNativeChunk, addPcmChunk, addPcmUrl, beginPcm } from './intake'
import { getLive, retireGapLives } from './lives'
import { isStuck, reclaim } from './schedule'
import { playbackSignal, player } from './sources'

const SEEN_URLS_MAX = 2000
const ENDED_TURNS_MAX = 1000

export const frames = {
  [FRAME.VOICE]: onVoice,
  [FRAME.VOICE_CHUNK]: onChunk,
  [FRAME.VOICE_PCM_BEGIN]: onPcmBegin,
  [FRAME.VOICE_PCM]: onPcm,
  [FRAME.VOICE_PCM_END]: onPcmEnd,
  [FRAME.VOICE_END]: endReplyVoice,
  // The page's own line keeps its headers to itself; this one is the shell's.
  [FRAME.RESUME]: ({ gap, _nativeGeneration = 0 }) => {
    if (gap && _nativeGeneration > 0) retireGapLives(true)
  },
} satisfies FrameHandlers

function onPcmBegin(frame: Down<'voice_pcm_begin'>): void {
  const { turn = '', rate, text, nativePlayback = false } = frame
  if (!isOpenThread(noteSpeech(frame))) return
  sweepOther(turn)
  const reply = getLive(turn, nativePlayback, nativePlayback)
  bindRid(reply, frame)
  beginPcm(reply, rate, text)
}

function onPcm({ brain, turn, b64 }: Down<'voice_pcm'>): void {
  const reply = isOpenThread(brain || activeBrain) && lives.get(String(turn ?? ''))
  if (reply && b64) addPcmChunk(reply, b64Pcm16ToF32(b64))
}

function onPcmEnd(frame: Down<'voice_pcm_end'>): void {
  const { brain, turn = '', url, text } = frame
  const thread = brain || activeBrain
  const reply = isOpenThread(thread) && lives.get(String(turn))
  // Also a sentence that began before the user walked in: it is not sounded, but it belongs to the reply.
  if (!reply) {
    OTV.chunk(thread, turn, url, text)
    if (isOpenThread(thread)) renderThread()
  } else if (isNew(url)) {
    addPcmUrl(reply, frame)
    sweepOther(turn)
  }
}

function onChunk(frame: Down<'voice_chunk'>): void {
  const { turn = '', url, text, nativePlayback = false, quiet } = frame
  const thread = noteSpeech(frame)
  if (!isOpenThread(thread)) OTV.chunk(thread, turn, url, text)
  else if (!isNew(url)) return
  else if (nativePlayback || quiet) addNativeChunk(getLive(turn, true, nativePlayback), frame)
  else addChunk(getLive(turn, false, false), frame)
}

function endReplyVoice(frame: Down<'voice_end'>): void {
  const { turn = '', text } = frame
  const thread = frame.brain || activeBrain
  deps.liveSayReply(thread, frame)
  if (!isOpenThread(thread)) {
    if (OTV.end(thread, turn, text, replyRid(frame) || undefined)) noteNewReply(thread, true)
    return
  }
  const reply = lives.get(String(turn))
  if (reply) bindRid(reply, frame)
  if (endedTurns.has(String(turn))) return
  trimSet(endedTurns.add(String(turn)), ENDED_TURNS_MAX)

  if (reply) closeReply(reply, text)
  else keepWords(bindLiveReplyRid<HistEntry>({ r: 'cc', kind: 'text', text, brain: thread }, frame), turn)
  // A screen reader does not talk over the voice, but tells of a reply that stayed silent.
  if (reply?.h.isUnread() && !player.holds(reply)) announceReply(text || reply.txt)
  noteNewReply(thread, true)
  sweepOther(turn)
}

/** The older form: a whole reply in one file. */
function onVoice({ brain, url, text = '', nativePlayback, quiet }: Down<'voice'>): void {
  const thread = brain || activeBrain
  if (!url && !isOpenThread(thread)) return
  const bubble = addLive({ r: 'cc', kind: 'voice', url, text, brain: thread })
  noteNewReply(thread, true)
  if (bubble && url && !nativePlayback && !quiet && !voiceQuiet()) void addAgentVoice(bubble, url, text)
}

async function addAgentVoice(bubble: HTMLElement, url: string, text: string): Promise<void> {
  const signal = playbackSignal()
  deps.ensureSession()
  SFX.receive()
  ensureCtx()
  const sound = await fetchSound(url, signal)
  if (signal.aborted) return
  if (!(sound instanceof AudioBuffer)) return showInstead(bubble, text || t('voice.fail'))
  handleOf(bubble)?.setBuffer(sound)
  handleOf(bubble)?.play()
}

/** The words have no entry of their own: they stay through redraws for as long as their voice message is in the log. */
function showInstead(voice: HTMLElement, words: string): void {
  if (!voice.isConnected) return
  const note = textBubble('cc', words)
  reside(note, 'here')
  const stopWatching = onLogChange(() => {
    if (voice.isConnected) return
    leave(note)
    stopWatching()
  })
}

/** An end of which no sound came by while its thread was open. */
function keepWords(words: HistEntry, turn: TurnId): void {
  const { brain = '', text = '', rid } = words
  if (OTV.holds(brain, turn)) {
    OTV.end(brain, turn, text, rid)
    renderThread()
    announceReply(text)
    return
  }
  if (!text || hist.some((entry) => sameReplyRid(entry, words))) return
  SFX.receive()
  const bubble = addLive(words)
  if (bubble) announceReply(spokenText(bubble))
}

/** The history may show the reply already. That entry then gets the live bubble. */
function bindRid(reply: LiveReply, frame: { rid?: string }): void {
  const known = reply.rid
  if (bindLiveReplyRid(reply, frame).rid !== known) redrawEntries((entry) => sameReplyRid(reply, entry))
}

/** Gives the frame's thread. */
function noteSpeech(frame: { brain?: ThreadId; text?: string }): ThreadId {
  const thread = frame.brain || activeBrain
  deps.liveSayReply(thread, frame)
  beginSpeak(thread, true)
  return thread
}

function isNew(url: string | undefined): boolean {
  if (!url) return true
  if (seenUrls.has(url)) return false
  trimSet(seenUrls.add(url), SEEN_URLS_MAX)
  return true
}

/** A frame of another turn is the sign that a reply with nothing left to play will get no more. */
function sweepOther(turn: TurnId): void {
  const owner = allLives().find((reply) => reply === player.cur)
  if (owner && owner.turn !== String(turn) && isStuck(owner)) reclaim(owner)
}
