/**
 * An iPhone's silent switch mutes the page's audio context, unless a media element is playing too (WebKit bug 237322). So
 * a silent track loops whenever a voice sounds. Its first start must come from a tap, before anything is awaited.
 * Here, too, is the lock that keeps the screen on during a call.
 */

import { reportVoiceError } from '@/net/voice-report'
import { sleep } from '@/util/wait'
import { nativeHasAudio, restLater } from './audio-context'
import { h } from './dom'

const SILENCER_WAIT_MS = 500
const POLL_MS = 25
/** For so long after a start or its refusal, only a tap starts the track again. */
const ARM_WINDOW_MS = 1500
const DETAIL_MAX = 40

let silEl: HTMLAudioElement | null = null
/** When the start that is still in flight was asked for. */
let silArmAt: number | null = null
let wakeLock: Promise<WakeLockSentinel | undefined> | undefined

export function armSilencer(gesture = false): void {
  if (nativeHasAudio()) return
  const track = silEl && !silEl.error ? silEl : rebuildSilencer()
  const inFlight = silArmAt !== null && Date.now() - silArmAt < ARM_WINDOW_MS
  if (!track.paused || (inFlight && !gesture)) return
  silArmAt = Date.now()
  restLater()
  track.play().catch((refusal: unknown) => {
    // A start that we called off ourselves is no news.
    if (track !== silEl || silArmAt === null) return
    silArmAt = Date.now()
    const detail = (refusal instanceof Error && refusal.name.slice(0, DETAIL_MAX)) || 'reject'
    reportVoiceError('silencer_play_rejected', { step: 'arm', detail })
  })
}

/** For a voice that is about to come: the track may have rested since the last one, and takes a moment to start. */
export function wakeSilencer(): void {
  if (silEl) armSilencer()
}

/** For a tap whose sound comes later: a track that a tap has started once may start by itself from then on. */
export function unlockSilencer(): void {
  if (silEl && !silEl.paused) return
  armSilencer(true)
  pauseSilencer()
}

/** False when the track will not move. The voice is played all the same: it may well be heard. */
export async function waitSilencerReady(): Promise<boolean> {
  if (nativeHasAudio() || (await silencerMoves())) return true
  // A paused track was refused, and so would a new one be. One that claims to play is stuck.
  if (silEl && (silEl.error || !silEl.paused)) {
    rebuildSilencer()
    if (await silencerMoves()) return true
  }
  const detail = silEl ? `p${+silEl.paused}_e${+!!silEl.error}_t${silEl.currentTime.toFixed(2)}` : 'none'
  reportVoiceError('silencer_not_ready', { step: 'replay', detail })
  return false
}

export function pauseSilencer(): void {
  silArmAt = null
  silEl?.pause()
}

export function keepAwake(): void {
  releaseWake()
  wakeLock = navigator.wakeLock?.request('screen').catch(() => undefined)
}

/** Also a lock that is granted only after the call has ended. */
export function releaseWake(): void {
  wakeLock?.then((lock) => lock?.release()).catch(() => {})
  wakeLock = undefined
}

async function silencerMoves(): Promise<boolean> {
  armSilencer()
  const from = silEl?.currentTime
  for (let waited = 0; waited < SILENCER_WAIT_MS; waited += POLL_MS) {
    await sleep(POLL_MS)
    // Not "further on": the loop may have come round.
    if (silEl && !silEl.paused && !silEl.error && silEl.currentTime !== from) return true
  }
  return false
}

function rebuildSilencer(): HTMLAudioElement {
  pauseSilencer()
  silEl?.removeAttribute('src')
  silEl = h('audio', {
    src: '/silence.wav',
    loop: true,
    preload: 'auto',
    playsinline: true,
    'webkit-playsinline': true,
    onplaying() {
      silArmAt = null
    },
  })
  return silEl
}
