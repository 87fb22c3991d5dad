/**
 * Scrubs text that arrives in pieces, so that a secret split between two pieces is never shown.
 *
 * Each step scrubs all the text received so far and releases it only up to a point that later input cannot change.
 * The caller keeps the raw text and the count of what was released, and ends the stream with a flush.
 */

import { matchesOf, re } from './rule-pattern'
import { mergeSpans, type RegisteredValues, registeredRuns, type Span } from './scrub-spans'
import { ASSIGNMENT, KEY_WORD, nameHolding, URL_PASSWORD_CHAR, URL_USER } from './scrub-spans/formats'
import { PEM_RULE, privateKeyBlocks } from './scrub-spans/private-keys'

export interface StreamOptions {
  scrub: (text: string) => string
  /** The mask texts that `scrub` writes. */
  masks?: readonly string[] | null
  knownValues?: RegisteredValues
  /** Stands in for a private key that the stream's end cuts off. */
  maskKey: string
  /** The most scrubbed text the stream may ever show, in UTF-16 code units. */
  cap?: number | null
}

export interface StreamStep {
  /** Newly released; may be empty. */
  text: string
  /** The length of all that has been released, to be passed to the next step. */
  emitted: number
}

const BEGIN_START = `${PEM_RULE}BEGIN `
const LABEL_SO_FAR = /^[A-Z0-9 -]*$/

const BLANKS = [' ', '\n', '\t', '\r']

/** A key up to its value. The key word may stand anywhere in the name: holding back too much costs only time. */
const SECRET_KEY = re`${nameHolding(KEY_WORD)}${ASSIGNMENT}`
/** The run at the text's end that a value could still be growing in. */
const LAST_RUN = /(?<![^\s"'])[^\s"']*$/
/** ://admin:hunter, whose "@" may still come. */
const OPEN_URL_USER = re`^${URL_USER}(?=${URL_PASSWORD_CHAR}*$)`

/** A lone "[" is too common to be taken for the start of a mask. */
const MIN_MASK_START_CHARS = 2

const CJK_SCRIPT = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{scx=Bopomofo}\u3000]/u
const WIDE_OR_SMALL_FORM = /[\uFE10-\uFE6F\uFF00-\uFFEF]/
const ONLY_PUNCTUATION = /^[^\p{L}\p{N}\s]+$/u

export function scrubStreamStep(raw: unknown, emitted: number, flush: boolean, options: StreamOptions): StreamStep {
  const { scrub, masks, knownValues, maskKey, cap } = options
  // The cap comes after the scrubbing, so that it cannot cut a secret out of recognition.
  const held = holdStreamPrefix(raw, flush, knownValues, maskKey)
  const settled = flush ? held : withoutOpenSecret(held, knownValues)
  const scrubbed = scrub(settled).slice(0, Math.max(0, cap ?? Infinity))
  const from = Math.min(Math.max(0, Math.trunc(emitted) || 0), scrubbed.length)
  const cut = flush ? scrubbed.length : streamBoundary(scrubbed, from, masks)
  return { text: scrubbed.slice(from, cut), emitted: cut }
}

/** The raw text that may be scrubbed now: without a registered value or a private key that is still arriving. */
export function holdStreamPrefix(
  raw: unknown,
  flush: boolean,
  knownValues: RegisteredValues | undefined,
  maskKey: string,
): string {
  const received = String(raw ?? '')
  const text = flush ? received : withoutValueTail(received, knownValues ?? [])
  const unfinished = privateKeyBlocks(text).find(({ end }) => end === null)
  if (unfinished) return text.slice(0, unfinished.start) + (flush ? maskKey : '')
  return flush ? text : withoutOpenBeginLine(text)
}

/** The last safe cut in scrubbed text, at or after `from`: after a blank or, in text that has none, a CJK character. */
export function streamBoundary(scrubbed: string, from: number, masks?: readonly string[] | null): number {
  const maskTexts = (masks ?? []).filter(Boolean)
  const afterBlank = Math.max(from, ...BLANKS.map((blank) => scrubbed.lastIndexOf(blank) + 1))
  const limit = Math.min(
    openSecretStart(scrubbed),
    ...maskTexts.map((mask) => tailStart(scrubbed, mask, MIN_MASK_START_CHARS)),
  )
  return limit <= afterBlank ? afterBlank : lastCjkCut(scrubbed, afterBlank, limit, maskTexts)
}

/** Whether text may be cut after this code point. Every token is a run of ASCII, which such a character ends. */
export function isCjkBreak(ch: string): boolean {
  return CJK_SCRIPT.test(ch) || (WIDE_OR_SMALL_FORM.test(ch) && ONLY_PUNCTUATION.test(ch.normalize('NFKC')))
}

/** Looks before the scrubbing: a mask can hide the key that tells a growing value from ordinary text. */
function withoutOpenSecret(text: string, values: RegisteredValues | undefined): string {
  const start = openSecretStart(text)
  return start === text.length ? text : text.slice(0, valueAround(text, values, start)?.[0] ?? start)
}

function withoutValueTail(text: string, values: readonly string[]): string {
  const tail = values.reduce((earliest, value) => Math.min(earliest, tailStart(text, value || '', 1)), text.length)
  if (tail === text.length) return text
  // A complete value that the tail begins in must reach the scrubber whole: hold back only what follows it.
  return text.slice(0, valueAround(text, values, tail)?.[1] ?? tail)
}

/** The complete registered values that a cut at `at` would part. */
function valueAround(text: string, values: RegisteredValues | undefined, at: number): Span | undefined {
  return mergeSpans(registeredRuns(text, values)).find(([start, end]) => start < at && at < end)
}

/** Where the text's longest tail begins that is an incomplete `word`; the text's length when there is none. */
function tailStart(text: string, word: string, minChars: number): number {
  for (let length = Math.min(text.length, word.length - 1); length >= minChars; length--) {
    if (text.endsWith(word.slice(0, length))) return text.length - length
  }
  return text.length
}

/** A begin line is held until its closing hyphens show whether a private key follows. */
function withoutOpenBeginLine(text: string): string {
  const start = text.lastIndexOf(BEGIN_START)
  if (start < 0) return text
  const label = text.slice(start + BEGIN_START.length)
  return LABEL_SO_FAR.test(label) && !label.includes(PEM_RULE) ? text.slice(0, start) : text
}

function openSecretStart(text: string): number {
  return Math.min(openValueStart(text), openUrlPasswordStart(text))
}

/** A value after a secret's key may yet grow long enough to be masked. */
function openValueStart(text: string): number {
  const lastRun = text.search(LAST_RUN)
  for (const match of matchesOf(SECRET_KEY, text)) {
    const valueStart = match.index + match[0].length
    if (valueStart >= lastRun) return valueStart
  }
  return text.length
}

function openUrlPasswordStart(text: string): number {
  const start = text.lastIndexOf('://')
  const user = start < 0 ? null : OPEN_URL_USER.exec(text.slice(start))
  return user ? start + user[0].length : text.length
}

function lastCjkCut(text: string, from: number, limit: number, masks: string[]): number {
  const inMask = maskedPositions(text, masks)
  // Normalising is slow, and a long run without a cut point is made of few different characters.
  const refused = new Set<number>()
  let end = limit
  while (end > from) {
    const isPair = end - 2 >= from && (text.codePointAt(end - 2) ?? 0) > 0xffff
    const start = end - (isPair ? 2 : 1)
    // What follows must be known, and a hyphen may be the start of a private key's begin line.
    const isSettled = end < text.length && text[end] !== '-'
    const code = text.codePointAt(start) ?? 0
    if (isSettled && !inMask[start] && !refused.has(code)) {
      if (isCjkBreak(text.slice(start, end))) return end
      refused.add(code)
    }
    end = start
  }
  return from
}

function maskedPositions(text: string, masks: string[]): Uint8Array {
  const inMask = new Uint8Array(text.length)
  for (const mask of masks) {
    for (let at = text.indexOf(mask); at >= 0; at = text.indexOf(mask, at + mask.length)) {
      inMask.fill(1, at, at + mask.length)
    }
  }
  return inMask
}
