/**
 * The page's one audio context. Only a path that is about sound makes it, or browsing would take the device's audio
 * from music or a phone call. Phones kill it behind our back, so it gets replaced: ask for it at each use.
 */

import { flatten } from '@/util/pcm'
import { sleep, type Timer, within } from '@/util/wait'

export interface AudioContextDeps {
  /** The native call runtime has the device's audio; the page then makes no sound of its own. */
  nativeOwns(): boolean
  /** A call runs or is starting, or a message is being recorded. */
  micInUse(): boolean
  /** Takes the microphone for an instant, which makes a phone set up its audio session anew. */
  touchMic(): Promise<void>
  /** Something sounds, or the user waits for a voice. */
  voiceDue(): boolean
  /** Whatever else keeps the device's audio awake. */
  onRest(): void
}

const RESUME_TRIES = 4
const RESUME_PAUSE_MS = 90
/** A resume that the engine will not grant is never answered. */
const RESUME_WAIT_MS = 400
/** Wireless earphones can take seconds to wake. */
const START_WAIT_MS = 3000
/** From the engine's word that it runs to the first step of its clock. */
const CLOCK_POLL_MS = 10
const PROBE_MS = 60
const PROBE_FRAMES = 128
const HAND_OVER_MS = 1500
/** After the last sound. Most answers to a reply come sooner. */
const REST_AFTER_MS = 10_000

/** How many contexts were made. On an iPhone, sound that was decoded by an older one plays silent. */
export let ctxGen = 0

let deps: AudioContextDeps = {
  nativeOwns: () => false,
  micInUse: () => false,
  touchMic: async () => {},
  voiceDue: () => false,
  onRest() {},
}
let ctx: AudioContext | null = null
let webAudioNativeClaimPending = false
let audioMaybeWedged = false
/** We have suspended the context. The engine lets that one go on, also without a tap. */
let resting = false
/** On its clock. An iPhone's can claim to run again and stand still (WebKit bug 240646): a voice put on it would be lost. */
let restedAt = -1
let restTimer: Timer | undefined

export function initAudioContext(given: AudioContextDeps): void {
  deps = given
}

export function getCtx(): AudioContext | null {
  return ctx
}

/**
 * Tones never open a second audio session beside a native call's. They wake a context that rests; in one that the engine
 * holds back they would pile up, to sound all at once when it runs.
 */
export function toneCtx(): AudioContext | null {
  const wakes = resting && !ctxDead()
  if (deps.nativeOwns() || !(wakes || ctxRunning())) return null
  resumeWebAudioForOwner()
  return ctx
}

export function ctxRunning(): boolean {
  return !resting && ctx?.state === 'running' && ctx.currentTime > restedAt
}

export function ctxDead(context: BaseAudioContext | null = ctx): boolean {
  return !context || context.state === 'closed' || context.state === 'interrupted'
}

/** Makes or revives the context, without waiting for it to run. */
export function ensureCtx(): AudioContext | null {
  if (nativeHasAudio()) return null
  if (ctxDead()) {
    closeCtx()
    try {
      ctx = new AudioContext()
      ctxGen++
    } catch (error) {
      console.warn('[audio]', error)
    }
  }
  resumeWebAudioForOwner()
  return ctx
}

/** Wakes a context that exists, and makes none. */
export function resumeWebAudioForOwner(): void {
  if (nativeHasAudio()) return
  if (ctxRunning()) restLater()
  else resume()?.catch(() => {})
}

/** Running without a sound costs a battery as much as music does. Every use of the context puts its rest off. */
export function restLater(): void {
  clearTimeout(restTimer)
  restTimer = setTimeout(rest, REST_AFTER_MS)
}

/** Other apps get the device's audio back, unless the page still needs it. */
export function rest(): void {
  if (deps.micInUse() || deps.voiceDue()) {
    restLater()
    return
  }
  if (ctx && ctxRunning()) {
    resting = true
    restedAt = ctx.currentTime
    ctx.suspend().catch(() => {})
  }
  deps.onRest()
}

/** A new context takes a moment to run; one that the engine holds back never does. */
export async function ctxRunsSoon(waitMs = START_WAIT_MS): Promise<boolean> {
  await within(waitMs, Promise.resolve(resume()), null).catch(() => {})
  for (let waited = 0; ctx?.state === 'running' && !ctxRunning() && waited < waitMs; waited += CLOCK_POLL_MS) {
    await sleep(CLOCK_POLL_MS)
  }
  return ctxRunning()
}

/** For a tap: tries hard, and tells whether the context runs. */
export async function resumeIfNeeded(): Promise<boolean> {
  if (nativeHasAudio()) return false
  if (!(await wake())) {
    closeCtx()
    await wake()
  }
  if (audioMaybeWedged && !deps.micInUse()) {
    audioMaybeWedged = false
    // A call may begin during the probe, and the reset would take its microphone.
    if (!(await clockMoves()) && !deps.micInUse()) await hardResetAudio()
  }
  return ctxRunning()
}

/** Many open contexts distort sound on an iPhone (WebKit bug 269833, mended in February 2024), so none is left open. */
export function closeCtx(): void {
  resting = false
  restedAt = -1
  if (ctx?.state !== 'closed') ctx?.close().catch(() => {})
  ctx = null
}

/** Sound was cut off in a way that can leave an iPhone's context "running" and mute. The next tap finds out. */
export function markAudioMaybeWedged(): void {
  audioMaybeWedged = !deps.micInUse() || audioMaybeWedged
}

export function setWebAudioNativeClaimPending(pending: boolean): void {
  webAudioNativeClaimPending = pending
}

/** Gives the context up for the native runtime, which lowers the fence again. False when it would not stop. */
export async function yieldCtxToNative(): Promise<boolean> {
  webAudioNativeClaimPending = true
  const old = ctx
  const settled = (step: Promise<void>) => within(HAND_OVER_MS, step, null).catch(() => {})
  if (old && old.state !== 'closed') await settled(old.close())
  if (old?.state === 'running') await settled(old.suspend())
  if (old?.state === 'running') webAudioNativeClaimPending = false
  else if (ctx === old) ctx = null
  return old?.state !== 'running'
}

/** Null when there is no context, nothing to hear, or a rate that the engine does not take. */
export function f32toBuf(samples: Float32Array, rate: number): AudioBuffer | null {
  try {
    const buffer = (ctx ?? ensureCtx())?.createBuffer(1, samples.length, rate) ?? null
    buffer?.getChannelData(0).set(samples)
    return buffer
  } catch {
    return null
  }
}

/** The buffers must share one rate. */
export function concatBuffers(buffers: readonly AudioBuffer[]): AudioBuffer | null {
  const [first = null, second] = buffers
  if (!first || !second) return first
  return f32toBuf(flatten(buffers.map((buffer) => buffer.getChannelData(0))), first.sampleRate)
}

export function nativeHasAudio(): boolean {
  return webAudioNativeClaimPending || deps.nativeOwns()
}

function resume(): Promise<void> | undefined {
  resting = false
  restLater()
  return ctx?.resume()
}

async function wake(): Promise<boolean> {
  ensureCtx()
  for (let tries = 0; tries < RESUME_TRIES && ctx && !ctxRunning(); tries++) {
    if (!(await ctxRunsSoon(RESUME_WAIT_MS))) await sleep(RESUME_PAUSE_MS)
  }
  return ctxRunning()
}

async function clockMoves(): Promise<boolean> {
  const probed = ctx
  if (probed?.state !== 'running') return false
  const before = probed.currentTime
  const silence = new AudioBufferSourceNode(probed, { buffer: probed.createBuffer(1, PROBE_FRAMES, probed.sampleRate) })
  silence.connect(probed.destination)
  silence.start()
  await sleep(PROBE_MS)
  return ctx !== probed || probed.currentTime > before
}

async function hardResetAudio(): Promise<void> {
  if (nativeHasAudio()) return
  closeCtx()
  await deps.touchMic().catch(() => {})
  await wake()
}
