/** The orb shows what the assistant is doing, large in an empty chat and as a ring in the header. It only draws. */

import type { OrbState } from '@/util/head-line'

/** Speech has an RMS of about 0.05 to 0.25. */
const LEVEL_GAIN = 4
const LEVEL_MEMORY = 0.6
/** A write costs the page a whole frame, far more than hearing does: so few, and only those that the eye can see. */
const BLOCKS_PER_WRITE = 4
const VISIBLE_STEP = 0.2

let orbs: HTMLElement[] = []
let state: OrbState = ''
let smoothed = 0
let drawn = 0
let blocksUnwritten = 0

export function initOrb(...targets: HTMLElement[]): void {
  orbs = targets
}

export function getOrbState(): OrbState {
  return state
}

export function setOrbState(next: OrbState = ''): void {
  if (next !== state) {
    for (const { classList } of orbs) {
      if (state) classList.remove(state)
      if (next) classList.add(next)
    }
  }
  state = next
  if (state !== 'listening') {
    smoothed = 0
    setOrbLevel(0)
  }
  dispatchEvent(new CustomEvent('uvra:orbstate', { detail: { state } }))
}

/** From 0 to 1. */
export function setOrbLevel(value: number, draw = true): void {
  const level = value > 0 ? Math.min(value, 1) : 0
  if (draw && level !== drawn) {
    for (const { style } of orbs) style.setProperty('--lvl', String(Math.round(level * 1000) / 1000))
    drawn = level
    blocksUnwritten = 0
  }
  dispatchEvent(new CustomEvent('uvra:orblevel', { detail: { level } }))
}

/** The orb swells with the user's voice, and only while it listens. */
export function pushOrbLevel(rms: number, draw = true): void {
  if (state !== 'listening') return
  smoothed = LEVEL_MEMORY * smoothed + (1 - LEVEL_MEMORY) * Math.min(LEVEL_GAIN * (rms || 0), 1)
  setOrbLevel(smoothed, draw && Math.abs(smoothed - drawn) >= VISIBLE_STEP)
}

export function pushOrbAudio(block: Float32Array): void {
  if (state !== 'listening' || block.length === 0) return
  let power = 0
  for (const sample of block) power += sample * sample
  pushOrbLevel(Math.sqrt(power / block.length), ++blocksUnwritten >= BLOCKS_PER_WRITE)
}
