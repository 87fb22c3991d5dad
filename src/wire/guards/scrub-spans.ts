/**
 * Hides the secrets in a text: known token formats, announced passwords, and the values the caller has registered.
 * Nothing is masked for merely looking random, so hashes and public keys stay readable.
 *
 * Every rule reads the same input, and the text is rewritten once. Replacing rule after rule could cut a long secret
 * so that the next rule no longer knows the rest of it.
 */

import { matchesOf } from './rule-pattern'
import { FORMAT_RULES, type FormatRule, MASK_KEY } from './scrub-spans/formats'
import { type KeyBlock, privateKeyBlocks } from './scrub-spans/private-keys'

export { MASK_CODE, MASK_KEY } from './scrub-spans/formats'

/** In UTF-16 code units; `end` is exclusive. */
export type Span = [start: number, end: number, mask: string]

/** Secrets matched exactly. Empty entries are ignored. */
export type RegisteredValues = readonly string[] | null

export function scrubWith(s: unknown, values?: RegisteredValues): string {
  const text = String(s || '')
  return maskSpans(text, [...sensitiveSpans(text), ...registeredRuns(text, values)])
}

/** Every secret's span, rule by rule; neither sorted nor merged. */
export function sensitiveSpans(text: string, values?: RegisteredValues): Span[] {
  const blocks = privateKeyBlocks(text)
  return [
    ...completeKeySpans(blocks),
    ...FORMAT_RULES.flatMap((rule) => formatSpans(text, rule)),
    // A key that was cut off is secret to the end of the text.
    ...blocks.filter(({ end }) => end === null).map(({ start }): Span => [start, text.length, MASK_KEY]),
    ...registeredSpans(text, values),
  ]
}

/** Writes one mask for each group of overlapping spans. */
export function maskSpans(text: string, spans: readonly Span[]): string {
  let masked = ''
  let copiedTo = 0
  for (const [start, end, mask] of mergeSpans(spans)) {
    masked += text.slice(copiedTo, start) + mask
    copiedTo = end
  }
  return masked + text.slice(copiedTo)
}

/** Sorts the spans and joins those that overlap; the key mask wins. Spans that only touch stay apart. */
export function mergeSpans(spans: readonly Span[]): Span[] {
  const merged: Span[] = []
  for (const [start, end, mask] of spans.toSorted((a, b) => a[0] - b[0] || b[1] - a[1])) {
    const current = merged.at(-1)
    if (current && start < current[1]) {
      current[1] = Math.max(current[1], end)
      if (mask === MASK_KEY) current[2] = mask
    } else {
      merged.push([start, end, mask])
    }
  }
  return merged
}

/** What the values cover. Occurrences of one value that overlap make one span, however many thousands they are. */
export function registeredRuns(text: string, values?: RegisteredValues): Span[] {
  return (values ?? []).flatMap((value) => (value ? runsOf(text, value) : []))
}

function runsOf(text: string, value: string): Span[] {
  const runs: Span[] = []
  for (let at = text.indexOf(value); at >= 0; at = text.indexOf(value, at + 1)) {
    const run = runs.at(-1)
    if (!run || at >= run[1]) {
      runs.push([at, at + value.length, MASK_KEY])
      continue
    }
    // For as long as the text repeats itself at this distance, so does the value: go to the last time.
    let end = at + value.length
    const period = end - run[1]
    while (end < text.length && text.charCodeAt(end) === text.charCodeAt(end - period)) end++
    run[1] = end - ((end - run[1]) % period)
    at = run[1] - value.length
  }
  return runs
}

/** Each occurrence of each value, also where it overlaps itself. */
function registeredSpans(text: string, values?: RegisteredValues): Span[] {
  const spans: Span[] = []
  for (const value of values ?? []) {
    if (!value) continue
    for (let at = text.indexOf(value); at >= 0; at = text.indexOf(value, at + 1)) {
      spans.push([at, at + value.length, MASK_KEY])
    }
  }
  return spans
}

function completeKeySpans(blocks: KeyBlock[]): Span[] {
  const spans: Span[] = []
  let coveredTo = 0
  for (const { start, end } of blocks) {
    // A block that begins inside another is left out only when it also ends there: its rest would stay readable.
    if (end === null || end <= coveredTo) continue
    spans.push([start, end, MASK_KEY])
    coveredTo = end
  }
  return spans
}

function formatSpans(text: string, { pattern, mask, keep }: FormatRule): Span[] {
  const spans: Span[] = []
  for (const match of matchesOf(pattern, text)) {
    const secret = match.groups?.secret
    if (!secret || keep?.(match)) continue
    const end = match.index + match[0].length
    spans.push([end - secret.length, end, mask])
  }
  return spans
}
