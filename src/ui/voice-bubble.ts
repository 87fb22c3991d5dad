/**
 * How a voice message looks: a bar with a key, a track and the seconds, and its words below. That much belongs to the
 * first screen, so that nothing moves when the playback block arrives and gives it sound.
 */

import { t } from '@/i18n'
import { arrivedAt, getVoiceMeta, wholeSeconds } from '@/net/voice-meta'
import { entryUrls, type HistEntry, shownText } from '@/util/hist-entry'
import { unitText } from '@/util/unit-text'
import type { ThreadId } from '@/wire/types'
import { bubble } from './bubble'
import { h, idOf, setAttr, setText } from './dom'
import type { SendState } from './voice-bubble/send-marks'
import { createTranscript, pressByKey, type Transcript } from './voice-bubble/transcript'

export type Side = 'me' | 'cc'

export interface VoiceFace extends Transcript {
  /** The whole message. */
  bubble: HTMLElement
  /** The bar. While it plays, a tap on it is the way to stop the voice. */
  el: HTMLElement
  track: HTMLElement
  /** The length, and the width that goes with it. Nothing is stored. */
  showDur(sec: number): void
  isUnread(): boolean
  markHeard(): void
  relabel(): void
}

/** The handle of a voice message that can be played. */
export interface VoiceBubble extends VoiceFace {
  brain: ThreadId
  /** Of a reply that came live. While it is still streaming, a tap goes on with it. */
  live?: { streaming(): boolean; resume(): void }
  setSendState(state: SendState, onRetry?: () => unknown): void
  /** Hands over the whole message, decoded. */
  setBuffer(buffer: AudioBuffer | null | undefined): void
  /** Where the sound can be had. Nothing is fetched before a tap. */
  setUrls(urls: readonly string[]): void
  setLazy(urls: readonly string[], sec: number): void
  setPlaying(on: boolean): void
  /** How much of the track is filled. */
  setRatio(ratio: number): void
  markRead(): void
  /** Without a tap. Where the engine does not allow that, the message stays unheard. */
  play(): void
  /** For the unread chain; `tapped` for the message that began it. False when it was stopped from elsewhere. */
  playFull(tapped: boolean): Promise<boolean>
}

const BASE_WIDTH_PX = 118
const PX_PER_SEC = 2.2
const WIDEST_SEC = 60

/** At the end of the log. */
export function createVoiceFace(side: Side, unread: boolean): VoiceFace {
  const track = h('span', { class: 'sp' })
  const seconds = h('span', { class: 'dur' }, '…')
  const el = h(
    'div',
    {
      class: unread ? 'voice unheard' : 'voice',
      role: 'button',
      tabindex: 0,
      'aria-label': t('voice.play_aria'),
      'aria-pressed': 'false',
      'aria-describedby': idOf(seconds),
      onkeydown: pressByKey,
    },
    h('span', { class: 'vplay', 'aria-hidden': 'true' }),
    track,
    seconds,
  )
  const outer = bubble(`${side} vbubble`)
  outer.append(el)
  const transcript = createTranscript(outer, el, side === 'cc')
  const isUnread = () => el.classList.contains('unheard')
  let length = 0

  /** What the eye sees of its length and its colour. */
  function describe(): void {
    const facts = [length > 0 && unitText(length, 'second'), isUnread() && t('list.new_aria')]
    setAttr(seconds, 'aria-label', facts.filter(Boolean).join(', '))
  }
  describe()

  return {
    ...transcript,
    bubble: outer,
    el,
    track,
    showDur(sec) {
      if (!(sec > 0 && Number.isFinite(sec))) return
      length = wholeSeconds(sec)
      setText(seconds, `${length}″`)
      describe()
      el.style.width = `${Math.round(BASE_WIDTH_PX + Math.min(WIDEST_SEC, Math.max(1, sec)) * PX_PER_SEC)}px`
    },
    isUnread,
    markHeard() {
      el.classList.remove('unheard')
      describe()
    },
    relabel() {
      el.ariaLabel = t('voice.play_aria')
      describe()
      transcript.repaint()
    },
  }
}

/** What a stored message shows without a byte being fetched. */
export function voiceFactsOf(entry: HistEntry) {
  const urls = entryUrls(entry)
  const meta = getVoiceMeta(urls[0])
  const side: Side = entry.r === 'me' ? 'me' : 'cc'
  const unread = side === 'cc' && urls.length > 0 && !meta?.r && (entry.ts ?? Infinity) >= arrivedAt()
  return { side, urls, unread, text: shownText(entry), sec: meta?.d ?? entry.durSec ?? 0 }
}

/** A stored message, for the moment before the playback block is here. */
export function drawSilentVoice(entry: HistEntry): HTMLElement {
  const { side, unread, text, sec } = voiceFactsOf(entry)
  const face = createVoiceFace(side, unread)
  face.setText(text)
  face.showDur(sec)
  return face.bubble
}
