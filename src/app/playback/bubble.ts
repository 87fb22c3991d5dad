/** Gives a voice message its sound: a tap plays it, a second tap stops it, a drag on its track seeks. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { markVoiceRead, recVoiceDur } from '@/net/voice-meta'
import { closeCtx, ctxRunning, ctxRunsSoon, resumeIfNeeded } from '@/ui/audio-context'
import { setAttr } from '@/ui/dom'
import { setError, toast } from '@/ui/notify'
import { SFX } from '@/ui/sfx'
import { armSilencer } from '@/ui/silencer'
import { createVoiceFace, type Side, type VoiceBubble } from '@/ui/voice-bubble'
import { createSendMarks } from '@/ui/voice-bubble/send-marks'
import { attachVoiceSeek } from '@/ui/voice-seek'
import type { ThreadId } from '@/wire/types'
import { noteHandle } from './book'
import { playUnreadChain } from './chain'
import { type Clip, createClip, currentAudio, ensureDecoded, keepAudio, setClipUrls } from './clip'
import { deps } from './deps'
import { chaining, SPK } from './gate'
import { playBuffer, playInCall } from './replay'
import { aiIsSpeaking, playbackSignal } from './sources'
import { stopPlayback } from './stop'

/** The start tone sounds first. */
const TONE_LEAD_SEC = 0.12
const FALLBACK_TOAST_MS = 3000

/** The latest tap counts: what is still loading for an earlier one comes too late, and a chain goes no further. */
let taps = 0

/** A new voice message at the end of the log. */
export function addVoiceBubble(side: Side, unread: boolean, brain: ThreadId = activeBrain): VoiceBubble {
  const face = createVoiceFace(side, unread)
  const marks = createSendMarks(face.bubble)
  const clip = createClip(side === 'cc', setDur)
  const { setRatio, seekByKey } = attachVoiceSeek(face.track, () => currentAudio(clip)?.duration ?? 0, seek)
  /** It may be heard, and have a length, before it has an address to remember that by. */
  let heard = false

  const handle: VoiceBubble = {
    ...face,
    brain,
    setRatio,
    setSendState: marks.setSendState,
    setBuffer(buffer) {
      if (buffer) keepAudio(clip, buffer)
    },
    setUrls(urls) {
      if (urls.length > 0) setClipUrls(clip, urls)
      if (heard) handle.markRead()
    },
    setLazy(urls, sec) {
      handle.setUrls(urls)
      face.showDur(sec)
    },
    setPlaying(on) {
      face.el.classList.toggle('playing', on)
      setAttr(face.el, 'aria-pressed', String(on))
      if (!on) setRatio(0)
    },
    markRead() {
      heard = true
      face.markHeard()
      markVoiceRead(clip.urls[0])
    },
    relabel() {
      face.relabel()
      marks.repaint()
    },
    play: () => void autoplay(handle, clip),
    playFull: (tapped) => playFull(handle, clip, tapped),
  }

  function setDur(sec: number): void {
    face.showDur(sec)
    if (Number.isFinite(sec)) recVoiceDur(clip.urls[0], sec)
  }

  function seek(offset: number): void {
    armSilencer(true)
    const audio = currentAudio(clip)
    if (deps.NVC.owns()) void playInCall(handle, clip.urls)
    else if (audio) void whenAwake(() => playBuffer(audio, handle, { offset }))
  }

  face.el.addEventListener('click', () => onTap(handle, clip))
  face.el.addEventListener('keydown', seekByKey)
  noteHandle(handle)
  return handle
}

function onTap(handle: VoiceBubble, clip: Clip): void {
  // Before any wait, or the tap no longer counts as its cause.
  armSilencer(true)
  taps++
  const { live } = handle
  if (handle.el.classList.contains('playing')) SPK.stop()
  else if (deps.NVC.owns()) void playInCall(handle, clip.urls)
  else if (live?.streaming()) void whenAwake(() => takeUp(live))
  else if (handle.isUnread() && !chaining) void playUnreadChain(handle)
  else void playAlone(handle, clip)
}

function takeUp(live: NonNullable<VoiceBubble['live']>): void {
  stopPlayback('manual_replay')
  live.resume()
}

async function whenAwake(step: () => unknown): Promise<void> {
  const signal = playbackSignal()
  const running = await resumeIfNeeded()
  if (signal.aborted) return
  if (running) step()
  else setError(t('voice.not_up'))
}

async function playAlone(handle: VoiceBubble, clip: Clip): Promise<void> {
  const signal = playbackSignal()
  const tap = taps
  await load(handle, clip, signal)
  // An iPhone's context can lose the power to decode. A new one is worth a try, unless a voice is using this one.
  if (!signal.aborted && tap === taps && !clip.audio && !knownSilent(clip) && !aiIsSpeaking()) {
    closeCtx()
    await load(handle, clip, signal)
  }
  if (signal.aborted || tap !== taps) return
  const { audio } = clip
  if (!audio) return showTextInstead(handle, clip)
  await whenAwake(() => {
    SFX.playStart()
    void playBuffer(audio, handle, { lead: TONE_LEAD_SEC })
  })
}

async function playFull(handle: VoiceBubble, clip: Clip, tapped: boolean): Promise<boolean> {
  stopPlayback('manual_replay')
  const signal = playbackSignal()
  const tap = taps
  await load(handle, clip, signal)
  if (signal.aborted || tap !== taps) return false
  if (clip.audio && ctxRunning()) return (await playBuffer(clip.audio, handle)) && tap === taps
  if (knownSilent(clip)) handle.markRead()
  if (tapped && clip.audio) setError(t('voice.not_up'))
  else if (tapped) showTextInstead(handle, clip)
  return true
}

async function autoplay(handle: VoiceBubble, clip: Clip): Promise<void> {
  const signal = playbackSignal()
  if ((await ctxRunsSoon()) && clip.audio && !signal.aborted) await playBuffer(clip.audio, handle)
}

async function load({ el }: VoiceBubble, clip: Clip, signal: AbortSignal): Promise<void> {
  setAttr(el, 'aria-busy', 'true')
  await resumeIfNeeded()
  await ensureDecoded(clip, signal)
  if (!clip.loading) setAttr(el, 'aria-busy', null)
}

/** A message that merely did not load stays unheard. */
function showTextInstead(handle: VoiceBubble, clip: Clip): void {
  const isShown = handle.openText()
  const hadSound = clip.urls.length > 0
  if (knownSilent(clip)) handle.markRead()
  if (!knownSilent(clip)) setError(t('voice.net_fail'))
  else if (isShown) toast(t(hadSound ? 'voice.expired_shown' : 'voice.no_audio_shown'), FALLBACK_TOAST_MS)
  else setError(t(hadSound ? 'voice.expired' : 'voice.no_source'))
}

function knownSilent({ urls, gone, audio }: Clip): boolean {
  return !audio && (urls.length === 0 || gone)
}
