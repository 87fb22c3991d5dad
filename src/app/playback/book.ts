/** What playback knows of replies while they come, and the handles of the voice messages in the log. */

import { logEl } from '@/ui/bubble'
import type { VoiceBubble } from '@/ui/voice-bubble'
import type { HistEntry } from '@/util/hist-entry'
import { createOtherThreadVoice } from '@/util/other-thread-voice'
import type { PlayerEntry } from '@/util/player-queue'
import { sameReplyRid } from '@/util/reply-rid'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { addLive, hist, patchLocalVoice } from '../thread'
import type { Sentence } from './intake'
import type { Tape } from './schedule'

/**
 * How far a reply has come, apart from whether it sounds. Only `ending` moves it on, and never back:
 * - `endReply`: to "given up". The player needs its place (`reclaim`), its numbered entry has come, or its thread was
 *   left. It is stored as far as it goes, and still takes in what follows.
 * - `closeReply`: to "closed". The cloud has said all of it.
 * - `retire`: to "closed", without being stored. Its thread, its turn number or its end is gone.
 */
type Phase = 'open' | 'given up' | 'closed'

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
  /** The files of its sentences, also of those that were spoken behind another thread. */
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
  phase: Phase
  /** The entry that its bubble shows. */
  historyEntry?: HistEntry
}

/** The replies of the open thread, by turn. */
export const lives = new Map<string, LiveReply>()
/** The cloud may say a thing twice after a reconnect. */
export const seenUrls = new Set<string>()
export const endedTurns = new Set<string>()
export const OTV = createOtherThreadVoice({ pushHist: keepOnce, patch: patchLocalVoice })

const handles = new WeakMap<Element, VoiceBubble>()

onWipe('what the log has drawn', () => {
  for (const book of [seenUrls, endedTurns, OTV]) book.clear()
})

export function allLives(): LiveReply[] {
  return [...lives.values()]
}

export function noteHandle(handle: VoiceBubble): void {
  handles.set(handle.bubble, handle)
}

/** The handle of a message in the log. */
export function handleOf(bubble: Element | undefined): VoiceBubble | undefined {
  return bubble && handles.get(bubble)
}

/** The assistant's voice messages, in their order on screen. */
export function ccBubbles(): VoiceBubble[] {
  return [...logEl.querySelectorAll('.vbubble.cc')].flatMap((bubble) => handleOf(bubble) ?? [])
}

/** The history may have been faster. */
function keepOnce(entry: HistEntry): boolean {
  if (hist.some((one) => sameReplyRid(one, entry))) return false
  addLive(entry)
  return true
}
