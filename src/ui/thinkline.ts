/**
 * The time between the cloud assistant taking a turn and its first word: "Thinking…" in the header, the newest
 * thought in a faint line under it, and all thoughts so far in a fold at the end of the log.
 */

import { trimSet } from '@/util/misc'
import { onThreadCleared } from '@/util/thread-cleared'
import { rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import type { TurnId } from '@/wire/types'
import { dropLiveThink, liveThinkFold } from './think-fold'

export interface ThinkLineDeps {
  el: HTMLElement
  /** What `isThinking` answers has changed. */
  onChange(): void
}

const LINE_MAX_CHARS = 240
/** As much as the cloud keeps with the reply, so that the fold does not change when the reply lands. */
const FOLD_MAX_CHARS = 4000
/** A little longer than the line takes to fade. */
const FADE_MS = 320
/** The end of a turn that another device began never reaches us, so its thoughts are believed only this long. */
const TRUST_MS = 45_000
const SEALED_MAX = 64

let deps: ThinkLineDeps
let lit = false
/** The turn is our own, and its end will come. */
let pinned = false
let lastAt = 0
let thoughts = ''
let fadeTimer = 0
/** Thoughts may arrive after their turn's end; shown, they would stand under a finished answer. */
const sealedTurns = new Set<string>()
/** The same seal for thoughts that name no turn, or only a segment of one. */
let sealed = false

export function initThinkLine(record: ThinkLineDeps): void {
  deps = record
}

/** The cloud accepted a turn of ours. */
export function startThinking(): void {
  pinned = true
  sealed = false
  lightUp()
}

export function onThinking(piece: string, turn?: TurnId): void {
  const line = piece.replace(/\s+/g, ' ').trim()
  if (!line || isSealed(turn)) return
  thoughts = appendThought(thoughts, piece)
  liveThinkFold(thoughts)
  clearTimeout(fadeTimer)
  lightUp()
  deps.el.textContent = line.length > LINE_MAX_CHARS ? `${line.slice(0, LINE_MAX_CHARS)}…` : line
  deps.el.classList.add('show')
}

/** Only the end of a reply seals: with its turn, or with `true` when it names none. */
export function endThinking(seal?: TurnId | true): void {
  if (seal !== undefined) addSeal(seal)
  thoughts = ''
  pinned = false
  dropLiveThink()
  deps.el.classList.remove('show')
  clearTimeout(fadeTimer)
  fadeTimer = window.setTimeout(() => deps.el.replaceChildren(), FADE_MS)
  if (!lit) return
  lit = false
  deps.onChange()
}

/** Asking is also what ends a state that is no longer believed. */
export function isThinking(): boolean {
  if (lit && !pinned && Date.now() - lastAt >= TRUST_MS) endThinking()
  return lit
}

/** A restarted cloud counts its turns from the beginning, so seals hold for one connection. */
export function resetTurnSeals(): void {
  sealedTurns.clear()
  sealed = false
}

/** The next person sees nothing of it, not even for the length of a fade. */
export function resetThinkLine(): void {
  endThinking()
  resetTurnSeals()
  deps.el.replaceChildren()
}
onWipe('what the log has drawn', resetThinkLine)
onThreadCleared((thread) => thread === 'assistant' && endThinking())

function lightUp(): void {
  lastAt = Date.now()
  if (lit) return
  lit = true
  deps.onChange()
}

function isSealed(turn: TurnId | undefined): boolean {
  const isWholeTurn = /^\d+$/.test(String(turn))
  return sealedTurns.has(rootTurn(turn)) || (sealed && !isWholeTurn)
}

function addSeal(turn: TurnId | true): void {
  sealed = true
  if (turn !== true) trimSet(sealedTurns.add(String(turn)), SEALED_MAX)
}

/** The cloud trims each piece, which loses the space where it cut between two words. */
function appendThought(all: string, piece: string): string {
  const cutAtSpace = /[a-z\d]/i.test(all.slice(-1)) && /^[a-z\d]/i.test(piece)
  return `${all}${cutAtSpace ? ' ' : ''}${piece}`.slice(0, FOLD_MAX_CHARS)
}
