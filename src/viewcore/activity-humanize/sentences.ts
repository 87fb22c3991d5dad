/**
 * Runs and steps in words. Commands, paths, search terms and addresses never enter a sentence: they stand only in its
 * detail and in step lines.
 */

import { asRecord, isRecord, recordsIn } from '@/util/read'
import { baseName, isIdentifier } from '../wording'
import {
  type ActivityRow,
  type Category,
  CODEX_SUM,
  catOf,
  changeCount,
  clip,
  ICON,
  inputOf,
  isMcp,
  nameOf,
  numberOf,
  pick,
  type Run,
  rawArg,
  textOf,
} from './rows'
import { say } from './texts'

export interface Sentence {
  icon: string
  text: string
  cat: Category
  n: number
  detail: string
}

/** Without a tense: a step is announced before it runs, and nobody reports how it went. */
export interface StepLine {
  text: string
  cat: Category | 'flow' | 'websearch'
  /** The whole argument, for a tooltip. */
  full: string
}

export const NAME_MAX = 24
export const LINE_MAX = 160
const FULL_MAX = 600
const DETAIL_ROWS = 6

/**
 * Accepts a missing or partial run: the category falls back to 'other', the count to 0 and the
 * rows to none, so `phrase` and `detailOf` can rely on whole values.
 */
export function sentence(run: Run, done = false): Sentence {
  const { cat = 'other', n, rows }: Partial<Run> = run ?? {}
  const whole = { cat, n: numberOf(n), rows: recordsIn(rows) }
  return { icon: ICON[cat] ?? ICON.other, text: phrase(whole, done), cat, n: whole.n, detail: detailOf(whole.rows) }
}

/**
 * Here `done` picks the past form. Skill, sent and wait read the same either way, and only the
 * running form of 'run' has a plural key of its own.
 */
export function phrase(run: Run, done: boolean): string {
  const { cat, n } = run
  switch (cat) {
    case 'skill':
      return skillPhrase(run)
    case 'helper':
      return helperPhrase(run, done)
    case 'sent':
    case 'wait':
      return say(`ahz.${cat}`)
    case 'run':
      return say(done ? 'ahz.run_done' : n > 1 ? 'ahz.run_n' : 'ahz.run', { n })
    case 'look':
    case 'edit':
    case 'find':
    case 'web':
      return say(done ? `ahz.${cat}_done` : `ahz.${cat}`, { n })
    default:
      return say(done ? 'ahz.other_done' : 'ahz.other', { n })
  }
}

/**
 * Takes the latest six rows before dropping empty ones, so fewer than six lines can come back. A
 * row without an argument shows its label, or else its name.
 */
export function detailOf(rows: readonly ActivityRow[]): string {
  return recordsIn(rows)
    .slice(-DETAIL_ROWS)
    .map((row) => clip(rawArg(row, catOf(row)) || row.label || nameOf(row), LINE_MAX))
    .filter(Boolean)
    .join('\n')
}

/**
 * Names the object of the step if `objectOf` finds one, and otherwise gives a count. For the tools
 * in `CODEX_SUM` the argument is emptied first, which keeps it out of both `text` and `full`.
 */
export function stepOf(row: ActivityRow): StepLine {
  const name = nameOf(row)
  const category = catOf(row)
  const argument = CODEX_SUM.includes(name) ? '' : rawArg(row, category)
  const x = objectOf(row, category, argument)
  // The finer kinds 'flow' and 'websearch' are set only after the argument and object are found,
  // because those lookups go by the plain category.
  let cat: StepLine['cat'] = category
  if (cat === 'helper' && isFlow(row)) cat = 'flow'
  if (cat === 'web' && name.toLowerCase() === 'websearch') cat = 'websearch'
  // A "file_change" step whose input holds "count=3" is told as 3 files; any other step without an
  // object counts as 1.
  const text = x ? stepText(cat, x) : stepCount(cat, name === 'file_change' ? changeCount(row) : 1)
  return { text, cat, full: clip(argument, FULL_MAX) }
}

/** "59s", "1m 0s", "120m 0s". */
export function elapsedText(ms: unknown): string {
  if (typeof ms !== 'number' || !Number.isFinite(ms) || ms < 0) return ''
  // Rounds down, so 119,999 ms is 119 seconds and reads "1m 59s". Hours are not split off.
  const seconds = Math.floor(ms / 1000)
  if (seconds < 60) return say('acw.status.sec', { n: seconds })
  return say('acw.status.min', { m: Math.floor(seconds / 60), s: seconds % 60 })
}

/** One sentence of several: only the first keeps its capital. */
export function joinParts(parts: string[]): string {
  const following = (part: string) => part.charAt(0).toLocaleLowerCase() + part.slice(1)
  return parts.map((part, at) => (at > 0 ? following(part) : part)).join(say('ahz.sum_sep'))
}

export function isFlow(row: ActivityRow): boolean {
  return nameOf(row).toLowerCase() === 'workflow' || launchedBy(row)?.kind === 'team'
}

/** The background task that this step launched. Only the desktop app keeps the store that knows. */
export function launchedBy(row: ActivityRow): Record<string, unknown> | undefined {
  // The store is a global that may be absent, so its lookup is called only if it is a function and
  // the row has a `tuid`.
  const store = asRecord(asRecord(globalThis).HelperStore)
  const task: unknown = row?.tuid && typeof store.byToolUse === 'function' ? store.byToolUse(row.tuid) : undefined
  return isRecord(task) ? task : undefined
}

function skillPhrase({ rows, n }: Run): string {
  // Equal names collapse, so three uses of one skill still name it. A row without a name adds an
  // empty entry, and a mix of named and nameless steps falls back to the count.
  const [x, ...others] = new Set(rows.map((row) => clip(pick(inputOf(row), ['skill', 'name']), NAME_MAX)))
  if (x && others.length === 0) return say('ahz.skill', { x })
  return say(n > 1 ? 'ahz.skill_n' : 'ahz.skill_none', { n })
}

function helperPhrase({ rows, n }: Run, done: boolean): string {
  const [first] = rows
  const flows = rows.filter(isFlow).length
  // A name is looked for only when the run is a single step; several launches are told by number.
  const x = n === 1 ? clip(pick(inputOf(first), ['desc', 'description']) || first?.sub, NAME_MAX) : ''
  if (!first || flows === 0) return say(x ? 'ahz.helper' : n > 1 ? 'ahz.helper_n' : 'ahz.helper_none', { x, n })
  if (flows === rows.length) return flowOnlyPhrase(x, n, done)
  const flowPart = done ? say('ahz.flow_n', { n: flows }) : flowOnlyPhrase('', flows, false)
  // A mixed run gets two parts, led by the kind of its first row. With one flow followed by two
  // other helpers, the flow part comes first and "2" goes to the helper part.
  const parts = [flowPart, say('ahz.helper_n', { n: rows.length - flows })]
  return joinParts(isFlow(first) ? parts : parts.reverse())
}

function flowOnlyPhrase(x: string, n: number, done: boolean): string {
  if (x) return say(done ? 'ahz.helper_team' : 'ahz.flow_live_x', { x })
  if (n > 1) return say(done ? 'ahz.flow_n' : 'ahz.flow_live_n', { n })
  return say(done ? 'ahz.helper_team_noname' : 'ahz.flow_live')
}

/**
 * An empty result tells `stepOf` to use the counted form instead.
 */
function objectOf(row: ActivityRow, cat: Category, argument: string): string {
  const name = nameOf(row)
  if (isMcp(name)) return clip(argument ? `${name} · ${argument}` : name, LINE_MAX)
  if (name === 'mcp_tool_call') {
    // The argument of this tool is withheld, so only the tool token after "mcp" is taken from the
    // raw input; "-.-" counts as no tool.
    const tool = /^mcp\s+([\w.:-]+)/.exec(textOf(inputOf(row).arg))?.[1]
    return tool === '-.-' ? '' : clip(tool, LINE_MAX)
  }
  // Files are shown by base name only; the path stays in the `full` text of `stepOf`.
  const object = clip(cat === 'look' || cat === 'edit' ? baseName(argument) : argument, LINE_MAX)
  return object || (cat === 'other' && isIdentifier(name) ? name : '')
}

function stepText(cat: StepLine['cat'], x: string): string {
  return say(cat === 'sent' || cat === 'wait' ? 'ahz.step.other' : `ahz.step.${cat}`, { x })
}

function stepCount(cat: StepLine['cat'], n: number): string {
  if (cat === 'sent' || cat === 'wait') return say(`ahz.${cat}`)
  return say(cat === 'websearch' ? 'ahz.step.web_n' : `ahz.step.${cat}_n`, { n })
}
