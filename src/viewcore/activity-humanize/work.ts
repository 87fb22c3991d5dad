/** The work that a history entry carries, as its folds show it: one summary line, the edited files, the code check. */

import { asList, asRecord, isRecord, recordsIn } from '@/util/read'
import { codeChecksView } from './code-checks'
import { countOf, type DiffHandle, type EditedFile, editsOf, known, type LineCounts } from './edits'
import {
  type ActivityRow,
  ARGS,
  type Category,
  CODEX_SUM,
  catByName,
  catOf,
  isMainAction,
  isMcp,
  numberOf,
  textOf,
} from './rows'
import { isFlow, joinParts, phrase, stepOf } from './sentences'
import { say } from './texts'

export interface StepEntry {
  text: string
  full: string
  at: number
  /** The local time of `at`; empty without one. */
  clock: string
  /** Words of the agent, not a step. */
  say?: true
}

export interface EditsCard {
  head: string
  n: number
  files: EditedFile[]
  /** The files that the card lists, and how many it does not. */
  show: EditedFile[]
  more: number
  total: LineCounts | null
  steps: StepEntry[]
  diff: DiffHandle[]
}

export interface WorkView {
  sum: { text: string; steps: StepEntry[] } | null
  edits: EditsCard | null
  health?: { head: string; steps: StepEntry[] }
  lastAt: number
}

/** The steps that the cloud left out, between the first and the latest: by tool, and those it could not book. */
interface LeftOut {
  list: { name: string; n: number }[]
  rest: number
}

/**
 * Splits 'helper' into 'flow' and 'agent', which are counted apart in the summary.
 */
type Group = Category | 'flow' | 'agent'

export const EDIT_SHOW = 6

/**
 * Without any rows the view holds the code check alone, or is null if there is no check either.
 */
export function workView(work: unknown, codeChecks?: unknown): WorkView | null {
  const rows = rowsOfWork(work)
  const check = codeChecksView(codeChecks)
  const health = check && { health: { head: check.head, steps: check.lines.map((text) => entryOf(text)) } }
  if (rows.length === 0) return health && { sum: null, edits: null, ...health, lastAt: 0 }

  const skipped = skipBooks(asRecord(work))
  const summary = summaryOf(rows, skipped)
  // Left-out steps are divided between the two folds: edits go to the card and the rest to the
  // summary, so none is counted twice.
  return {
    sum: summary && { text: summary.text, steps: stepsOfRows(summary.rows, rows, skipped.total - skipped.edits) },
    edits: editsCard(rows, asRecord(asRecord(work).ed), skipped.edits),
    ...health,
    lastAt: numberOf(rows.at(-1)?.at),
  }
}

export function rowsOfWork(work: unknown): ActivityRow[] {
  // `seq` is the place in the original list, counted from 1, so an entry that is not a record
  // leaves a gap.
  return asList(asRecord(work).steps).flatMap((step, at) => (isRecord(step) ? [workRow(step, at + 1)] : []))
}

export function workLastAt(work: unknown): number {
  return numberOf(rowsOfWork(work).at(-1)?.at)
}

/** Edits are not counted here: they have their own card. */
export function summaryOf(given: readonly ActivityRow[], leftOut: LeftOut | number = 0) {
  // The first row is held apart because groups are spoken in the order in which they are first
  // booked, and the left-out steps belong right after it.
  const [first, ...later] = recordsIn(given)
  const groups = new Map<Group, { n: number; rows: ActivityRow[] }>()
  const rows: ActivityRow[] = []

  function book(key: Group, n: number, row?: ActivityRow): void {
    // Edits are dropped here, so neither shown nor left-out ones reach the groups or the returned
    // rows.
    if (key === 'edit' || n <= 0) return
    const group = groups.get(key) ?? { n: 0, rows: [] }
    groups.set(key, group)
    group.n += n
    if (row) for (const list of [group.rows, rows]) list.push(row)
  }
  const take = (row: ActivityRow) => isMainAction(row) && book(groupOf(row), 1, row)

  if (first) take(first)
  const { list, rest } = asRecord(leftOut)
  // Left-out steps raise the count of their tool's group but add no row.
  for (const { name, n } of asList(list).map(asRecord)) book(groupOf({ text: textOf(name) }), wholePart(n))
  book('other', wholePart(rest))
  later.forEach(take)
  // Counts only when `leftOut` is a plain number; a record gives 0 here.
  book('other', wholePart(leftOut))
  if (groups.size === 0) return null

  const parts = Array.from(groups, ([cat, group]) => {
    // `phrase` knows neither of these two groups, so they are worded here.
    if (cat === 'agent' || cat === 'flow') return say(cat === 'agent' ? 'ahz.helper_n' : 'ahz.flow_n', { n: group.n })
    return phrase({ cat, ...group }, true)
  })
  return { text: joinParts(parts), rows }
}

/** "09:05:03" on this device. */
export function clockText(at: unknown): string {
  const date = new Date(numberOf(at))
  // A missing time becomes 0 and an invalid date gives NaN; both fail this test and leave the
  // clock empty.
  return date.getTime() > 0 ? date.toTimeString().slice(0, 8) : ''
}

function workRow(step: Record<string, unknown>, seq: number): ActivityRow {
  const text = textOf(step.t)
  const cat = catByName(text)
  // Files the argument under the key that `rawArg` tries first, so a Bash step with "ls" gets the
  // input { cmd: 'ls' }. Codex sums and MCP tools use 'arg'. A tool whose name has no category
  // gets no key, and its argument is dropped.
  const key = CODEX_SUM.includes(text) || isMcp(text) ? 'arg' : ARGS[cat ?? '']?.[0]
  const [argument, add, del, tuid] = [textOf(step.a), countOf(step.add), countOf(step.del), textOf(step.u)]
  // An unknown count is left out rather than written as 0, since `editsOf` must still see it as
  // unknown.
  const input = {
    ...(key && argument && { [key]: argument }),
    ...(add !== null && { add }),
    ...(del !== null && { del }),
    ...(step.err === 1 && { err: 1 }),
  }
  return { kind: 'tool', text, at: numberOf(step.at), seq, input, ...(cat === 'edit' && tuid && { tuid }) }
}

function skipBooks({ skipped, skippedBy }: Record<string, unknown>): LeftOut & { total: number; edits: number } {
  const total = wholePart(skipped)
  const list: LeftOut['list'] = []
  let rest = total
  let edits = 0
  for (const [name, count] of Object.entries(asRecord(skippedBy))) {
    // No tool may take more than what remains of the total. With 5 skipped and books of Edit 3 and
    // Bash 4, Edit gets 3, Bash 2, and the rest is 0.
    const n = Math.min(wholePart(count), rest)
    if (!name || n === 0) continue
    list.push({ name, n })
    rest -= n
    if (catOf({ text: name }) === 'edit') edits += n
  }
  return { total, list, rest, edits }
}

/** `books` are the cloud's totals, sent when edits were left out: then no file's own counts would be whole. */
function editsCard(rows: ActivityRow[], books: Record<string, unknown>, leftOut: number): EditsCard | null {
  const tally = editsOf(rows)
  let { files = [], diff = [], total = null, n = 0 } = tally ?? {}
  let named = files.length
  const booked = countOf(books.f)
  if (booked !== null) {
    files = files.map(({ name }) => ({ name, add: null, del: null }))
    diff = diff.map(({ ids }) => ({ ids, part: true }))
    total = known({ add: countOf(books.add), del: countOf(books.del) })
    // The booked number includes files not listed here, but is never taken as lower than the list.
    // With 5 listed, `f` 8 and `x` 2, `n` is 10, 5 files show and `more` is 3.
    named = Math.max(booked, named)
    n = named + (countOf(books.x) ?? 0)
  }
  // The card stands without any edit row if the books still count files.
  if (!tally && n === 0) return null
  const show = files.slice(0, EDIT_SHOW)
  const steps = stepsOfRows(tally?.rows ?? [], rows, leftOut)
  return { head: say('ahz.edit_done', { n }), n, files, show, more: named - show.length, total, steps, diff }
}

/** What was left out lay right after the work's first step. */
function stepsOfRows(rows: ActivityRow[], whole: ActivityRow[], leftOut: number): StepEntry[] {
  const steps = rows.map((row) => {
    const { text, full } = stepOf(row)
    return entryOf(text, full, numberOf(row.at))
  })
  // If this list opens with the work's first step, the line for left-out steps goes second;
  // otherwise every listed step came later, and it goes on top.
  if (leftOut > 0) steps.splice(rows[0] === whole[0] ? 1 : 0, 0, entryOf(say('ahz.step.other_n', { n: leftOut })))
  return steps
}

function entryOf(text: string, full = '', at = 0): StepEntry {
  return { text, full, at, clock: clockText(at) }
}

function groupOf(row: ActivityRow): Group {
  const cat = catOf(row)
  if (cat === 'helper') return isFlow(row) ? 'flow' : 'agent'
  return cat === 'sent' || cat === 'wait' ? 'other' : cat
}

function wholePart(value: unknown): number {
  // Rounds down before `countOf`, which would round 2.7 up to 3; what is no count becomes 0.
  return countOf(typeof value === 'number' ? Math.floor(value) : value) ?? 0
}
