/** Puts a bad day into words: the figures of a run, and the account of a seed that failed. */

import { mkdirSync, writeFileSync } from 'node:fs'
import { CAUGHT_UP_MS } from './catch-up'
import type { Outcome } from './day'
import { type Finding, KINDS } from './diary'

const DIARIES = 'test-results/bad-day'
/**
 * This cuts the thrown message alone; the file at `path` holds every finding.
 */
const FINDINGS_MAX = 20
const BEFORE_MS = 10_000
const AFTER_MS = 5000

/** Keeps the whole diary, and throws with the findings and what happened around the first of them. */
export function closeDay({ seed, findings, diary }: Outcome, replay: string): void {
  const path = `${DIARIES}/seed-${seed}.txt`
  // Sorting a copy leaves the outcome as it was. The place in `KINDS` decides, and findings of one
  // kind keep the order in which they were noted.
  const gravestFirst = findings.toSorted((a, b) => KINDS.indexOf(a.kind) - KINDS.indexOf(b.kind))
  const found = gravestFirst.map(({ kind, says }) => `  ${kind}: ${says}`)
  mkdirSync(DIARIES, { recursive: true })
  writeFileSync(path, [...found, ...diary.inFull()].join('\n'))
  // The diary is on disk by now, so a day without findings leaves its file too.
  if (findings.length === 0) return

  // The gravest finding may carry no time. Then the next one that has a time sets the moment, then
  // the last line of the diary, and 0 if the diary has no lines.
  const moment = gravestFirst.find(({ atMs }) => atMs !== undefined)?.atMs ?? diary.lines.at(-1)?.atMs ?? 0
  const account = [
    `Seed ${seed}: ${tally(findings)}`,
    ...found.slice(0, FINDINGS_MAX),
    'Around the first of them:',
    ...diary.between(moment - BEFORE_MS, moment + AFTER_MS),
    `The whole day, with its frames: ${path}`,
    `Once more: ${replay}`,
  ]
  throw new Error(account.join('\n'))
}

/**
 * A fraction from 0 to 1, which `figuresOf` turns into a percentage. A return that took exactly
 * `CAUGHT_UP_MS` still counts as in time.
 */
export function shareInTime(outcomes: Outcome[]): number {
  const times = outcomes.flatMap(({ catchUpMs }) => catchUpMs)
  return times.filter((ms) => ms <= CAUGHT_UP_MS).length / times.length
}

export function figuresOf(outcomes: Outcome[]): string {
  const sum = (count: (outcome: Outcome) => number) => outcomes.reduce((all, one) => all + count(one), 0)
  const done = (what: keyof Outcome['diary']['done']) => `${sum(({ diary }) => diary.done[what])} ${what}s`
  const lines = outcomes.flatMap(({ diary }) => diary.lines)
  const times = outcomes.flatMap(({ catchUpMs }) => catchUpMs).sort((a, b) => a - b)
  // Nearest rank in the sorted times. Of 10 times, 0.5 gives ceil(5) - 1 = 4, the fifth shortest,
  // and 0.95 gives ceil(9.5) - 1 = 9, the longest. With no times it says 0 ms.
  const at = (share: number) => `${Math.round(times[Math.ceil(share * times.length) - 1] ?? 0)} ms`
  const those = (test: (line: (typeof lines)[number]) => unknown) => lines.filter(test).length
  return [
    `${outcomes.length} seeds, ${lines.length} lines, ${done('edit')}, ${done('recall')}, ${done('stop')}, ${done('withdrawal')}`,
    `of the lines, ${those(({ spoken }) => spoken)} were spoken (${those(({ spoken }) => spoken === 'in a call')} in calls, ${sum(({ diary }) => diary.done.callAtReturn)} of these begun as the line returned)` +
      ` and ${those(({ file }) => file)} had a file (after ${done('refusal')} that gave it back)`,
    `${done('piece')} of spoken replies were heard, and ${done('decision')} answered questions`,
    tally(outcomes.flatMap(({ findings }) => findings)),
    `${those(({ marked }) => marked)} lines were given the resend mark`,
    `${times.length} returns of the line with something owed: ${(100 * shareInTime(outcomes)).toFixed(1)} % caught up` +
      ` within ${CAUGHT_UP_MS} ms (median ${at(0.5)}, 95th percentile ${at(0.95)}, longest ${at(1)})`,
  ].join('\n')
}

/**
 * Kinds that were not found are told as 0, so the tallies of different runs line up.
 */
function tally(findings: Finding[]): string {
  return KINDS.map((kind) => `${findings.filter((one) => one.kind === kind).length} ${kind}`).join(', ')
}
