/** Short tones with a light vibration. They sound only where there is audio already: a tone never makes it. */

interface Tone {
  hertz: number[]
  /** Between the starts of two notes. */
  stepSec?: number
  lengthSec: number
  wave?: OscillatorType
  gain: number
  vibrateMs?: number
}

/** An exponential ramp cannot reach zero. */
const INAUDIBLE = 0.0001
const ATTACK_SEC = 0.012
const RING_OUT_SEC = 0.02

let getCtx: () => BaseAudioContext | null | undefined = () => null

export const SFX = {
  press: () => play({ hertz: [520], lengthSec: 0.06, wave: 'triangle', gain: 0.1 }),
  cancel: () =>
    play({ hertz: [440, 300], stepSec: 0.09, lengthSec: 0.13, wave: 'sawtooth', gain: 0.13, vibrateMs: 14 }),
  sendVoice: () => play({ hertz: [660, 990], stepSec: 0.07, lengthSec: 0.1, gain: 0.13, vibrateMs: 8 }),
  sendText: () => play({ hertz: [900], lengthSec: 0.05, wave: 'square', gain: 0.08, vibrateMs: 6 }),
  receive: () => play({ hertz: [880, 1320], stepSec: 0.09, lengthSec: 0.12, gain: 0.15, vibrateMs: 10 }),
  playStart: () => play({ hertz: [1046], lengthSec: 0.05, gain: 0.1 }),
}

export function initSfx(accessor: typeof getCtx): void {
  getCtx = accessor
}

function play({ hertz, stepSec = 0, lengthSec, wave = 'sine', gain, vibrateMs }: Tone): void {
  // Before the first touch a browser refuses, with a complaint in the console.
  if (vibrateMs && navigator.userActivation?.hasBeenActive !== false) navigator.vibrate?.(vibrateMs)
  const ctx = getCtx()
  if (!ctx) return
  for (const [n, frequency] of hertz.entries()) {
    const at = ctx.currentTime + n * stepSec
    const note = new OscillatorNode(ctx, { type: wave, frequency })
    const envelope = new GainNode(ctx, { gain: INAUDIBLE })
    envelope.gain
      .setValueAtTime(INAUDIBLE, at)
      .exponentialRampToValueAtTime(gain, at + ATTACK_SEC)
      .exponentialRampToValueAtTime(INAUDIBLE, at + lengthSec)
    note.connect(envelope).connect(ctx.destination)
    note.start(at)
    note.stop(at + lengthSec + RING_OUT_SEC)
  }
}
