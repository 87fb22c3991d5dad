/** The track of a voice message shows how far it has played, and can be dragged. A tap on it stays a tap. */

import { h } from './dom'

/** Sideways, in pixels: any less is a tap. */
const DRAG_SLOP = 6
/** A seek to the very end would play nothing. */
export const TAIL_SEC = 0.05
const KEY_STEP_SEC = 5

export function seekRatioFromPointer(clientX: number, { left, width }: { left: number; width: number }): number {
  return progressRatio(clientX - left, width)
}

/** Without a known whole, the fill stays at the start. */
export function progressRatio(elapsedSec: number, durationSec: number): number {
  return durationSec > 0 && elapsedSec > 0 ? Math.min(1, elapsedSec / durationSec) : 0
}

/** `getDuration` gives 0 while there is nothing to seek in. */
export function attachVoiceSeek(track: HTMLElement, getDuration: () => number, seek: (sec: number) => void) {
  const fill = track.appendChild(h('span', { class: 'sp-fill' }))
  let shown = 0
  let pressX: number | null = null
  let dragging = false
  let swallowClick = false

  const ratioAt = ({ clientX }: PointerEvent) => seekRatioFromPointer(clientX, track.getBoundingClientRect())

  function paint(ratio: number): void {
    shown = ratio
    fill.style.width = `${Math.round(ratio * 1000) / 10}%`
  }

  function seekTo(ratio: number, moreSec = 0): void {
    const duration = getDuration()
    if (duration > 0) seek(Math.max(0, Math.min(ratio * duration + moreSec, duration - TAIL_SEC)))
  }

  function letGo(): void {
    pressX = null
    dragging = false
  }

  track.addEventListener('pointerdown', (press) => {
    // A finger's drag ends without a click; the next tap must not pay for it.
    swallowClick = false
    pressX = getDuration() > 0 ? press.clientX : null
  })
  track.addEventListener('pointermove', (move) => {
    // A mouse can be let go elsewhere before the track has caught it.
    if (move.buttons === 0) letGo()
    if (pressX === null || (!dragging && Math.abs(move.clientX - pressX) < DRAG_SLOP)) return
    if (!dragging) track.setPointerCapture(move.pointerId)
    dragging = true
    paint(ratioAt(move))
    consume(move)
  })
  track.addEventListener('pointerup', (release) => {
    swallowClick = dragging
    letGo()
    if (!swallowClick) return
    consume(release)
    seekTo(ratioAt(release))
  })
  track.addEventListener('pointercancel', () => {
    if (dragging) paint(0)
    letGo()
  })
  track.addEventListener('click', (click) => {
    if (swallowClick) consume(click)
    swallowClick = false
  })

  return {
    /** For the element that has the focus. The track runs to the right in every language. */
    seekByKey(press: KeyboardEvent): void {
      const step = Number(press.key === 'ArrowRight') - Number(press.key === 'ArrowLeft')
      // With one of these the key is the browser's, as for the way back.
      const isCommand = press.altKey || press.ctrlKey || press.metaKey
      if (step === 0 || isCommand || press.target !== press.currentTarget) return
      consume(press)
      seekTo(shown, step * KEY_STEP_SEC)
    },
    /** Finger and playback never fight over the fill. */
    setRatio(ratio: number): void {
      if (!dragging) paint(ratio)
    },
  }
}

function consume(event: Event): void {
  event.preventDefault()
  event.stopPropagation()
}
