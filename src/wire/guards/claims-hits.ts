/**
 * Finds the hits of a claim form in a sentence and lets a detector ask what stands around each.
 *
 * An endless sentence can hold a hit every few characters, and reading all that precedes each would take quadratic
 * time. So a long sentence is searched once per word list, and a question about a stretch of it is a look-up.
 */

import { CLAUSE_MARK } from './claims-clause'
import { matchesOf, re } from './rule-pattern'

/** A piece of a sentence. */
export interface Stretch {
  text: string
  /** Whether one of `words` stands in it. A word's condition on its neighbours sees only this stretch. */
  holds(words: RegExp): boolean
  /** How often one of the single characters `marks` stands in it. */
  count(marks: RegExp): number
  /** The part before the first of the single characters `marks`; all of it when there is none. */
  upTo(marks: RegExp): Stretch
}

export interface Sentence {
  text: string
  stretch(from: number, to: number): Stretch
  /** The bounds of the clause around a match: only punctuation sets them. */
  clauseAround(start: number, end: number): { from: number; to: number }
}

/** One match of a claim form, and its surroundings. */
export interface Hit {
  text: string
  clause: Stretch
  /** From the clause's start to the hit. */
  before: Stretch
  /** From the hit to the clause's end. */
  after: Stretch
  isLastClause: boolean
}

/** More than the longest listed word together with the neighbours it looks at. */
const WORD_REACH_CHARS = 32

/** Up to this length, reading a stretch is quicker than looking it up. */
const SHORT_STRETCH_CHARS = 128

export function readSentence(text: string): Sentence {
  const startsByWords = new Map<RegExp, number[]>()

  function startsOf(words: RegExp): number[] {
    const starts = startsByWords.get(words) ?? Array.from(matchesOf(re`(?=${words})`, text), (match) => match.index)
    startsByWords.set(words, starts)
    return starts
  }

  function nextStart(words: RegExp, from: number): number {
    const starts = startsOf(words)
    return starts[countBelow(starts, from)] ?? text.length
  }

  function stretch(from: number, to: number): Stretch {
    const piece = text.slice(from, to)
    return {
      text: piece,
      holds(words) {
        if (piece.length <= SHORT_STRETCH_CHARS) return words.test(piece)
        if (nextStart(words, from) < to - WORD_REACH_CHARS) return true
        // Near the end a word has other neighbours in the stretch than in the sentence, so that part is read.
        return !matchesOf(words, piece, piece.length - WORD_REACH_CHARS).next().done
      },
      count: (marks) => countBelow(startsOf(marks), to) - countBelow(startsOf(marks), from),
      upTo: (marks) => stretch(from, Math.min(to, nextStart(marks, from))),
    }
  }

  function clauseAround(start: number, end: number) {
    const marks = startsOf(CLAUSE_MARK)
    const markBefore = marks[countBelow(marks, start) - 1] ?? -1
    return { from: markBefore + 1, to: nextStart(CLAUSE_MARK, end) }
  }

  return { text, stretch, clauseAround }
}

export function hitAt(sentence: Sentence, start: number, end: number): Hit {
  const { from, to } = sentence.clauseAround(start, end)
  return {
    text: sentence.text.slice(start, end),
    clause: sentence.stretch(from, to),
    before: sentence.stretch(from, start),
    after: sentence.stretch(end, to),
    isLastClause: to === sentence.text.length,
  }
}

function countBelow(ascending: number[], limit: number): number {
  let low = 0
  let high = ascending.length
  while (low < high) {
    const middle = (low + high) >> 1
    if ((ascending[middle] ?? limit) < limit) low = middle + 1
    else high = middle
  }
  return low
}
