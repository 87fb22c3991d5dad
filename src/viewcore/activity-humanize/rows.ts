/** The rows of an agent's activity: what kind of step each is, and how like steps form runs. */

import { asNumber, asRecord, isRecord, recordsIn } from '@/util/read'
import { table } from '@/util/table'
import { cutAt, INVISIBLE } from '../wording'

/** "sent" and "wait" come only from the cloud's labels. */
export type Category = 'look' | 'edit' | 'run' | 'find' | 'web' | 'skill' | 'helper' | 'other' | 'sent' | 'wait'

export interface ActivityRow {
  /** "tool"; "narration", "thinking", "error"; "output", "log"; "done" at the end of a turn. */
  kind?: string
  /** The tool's name, or its label when it has none. The desktop's rows say `toolName`, `toolUseId`, `toolInput`. */
  text?: string
  toolName?: string
  label?: string
  /** The type of the sub-agent that this step launches. */
  sub?: string
  tuid?: string
  toolUseId?: string
  /** The `tuid` of the sub-agent inside which this step ran. */
  parent?: string
  input?: object
  toolInput?: object
  /** On the cloud's clock. */
  at?: number
  seq?: number
  ok?: boolean
  cancelled?: boolean
  durationMs?: number
}

/** Adjacent main-line steps of one category. */
export interface Run {
  cat: Category
  n: number
  rows: ActivityRow[]
  at?: number
  seq?: number
  /** Nothing was said after it. */
  tail?: boolean
}

export const ICON: Record<Category, string> = {
  look: '📖',
  edit: '✏️',
  run: '▶',
  find: '🔍',
  web: '🌐',
  skill: '🧩',
  helper: '👥',
  other: '⚙️',
  sent: '📨',
  wait: '⏳',
}

/** By lower-cased tool name. The cloud holds the same table and the same `ARGS`. */
export const NAME_CAT = table<Category>({
  ...named('look', 'read notebookread'),
  ...named('edit', 'edit multiedit write notebookedit file_change apply_patch'),
  ...named('run', 'bash shell command_execution local_shell_call'),
  ...named('find', 'grep glob ls'),
  ...named('web', 'websearch webfetch web_search fetch'),
  ...named('skill', 'skill'),
  ...named('helper', 'task agent workflow'),
})

/** The first that matches holds: "Searching the web" stands before "Searching". */
const LABEL_CAT: [Category, RegExp][] = [
  ['look', /^(读 |读文件$|Reading )/],
  ['edit', /^(改 |改文件$|改了 \d|改完了文件|正在改文件|Editing |Changed \d|Changing files)/],
  ['run', /^(跑 |跑命令$|Running )/],
  ['web', /^(联网|上网查|正在上网查|查完了资料|Fetching |Looking something up online|Searching the web)/],
  ['find', /^(查 |搜索$|Searching)/],
  ['helper', /^(派活|Delegating)/],
  ['sent', /^(已把任务发过去|Sent the task)/],
  ['wait', /^(排队|Queued)/],
  ['other', /^(开始干活|干活中|用 |正在用 |用完了 |Using |Working$)/],
]

/** The input keys that hold what a step works on, in the order in which they are tried. */
export const ARGS = table({
  run: ['cmd', 'command'],
  look: ['path', 'file_path', 'notebook_path'],
  edit: ['path', 'file_path', 'notebook_path'],
  find: ['pattern', 'query'],
  web: ['arg', 'url', 'query'],
  skill: ['skill'],
  helper: ['desc', 'description'],
})

/** Codex tools whose input is one text of name=value pairs, which is never shown. */
export const CODEX_SUM = ['file_change', 'web_search', 'mcp_tool_call']

const LANES = table({ tool: 'action', narration: 'speech', thinking: 'speech', error: 'speech', done: 'end' } as const)

/** Raw output has none: it neither counts nor separates. */
export function laneOf(row: ActivityRow) {
  return LANES[textOf(row.kind)]
}

/** A step inside a sub-agent is that sub-agent's business. */
export function isMainAction(row: ActivityRow): boolean {
  return laneOf(row) === 'action' && !row.parent
}

export function nameOf(row: ActivityRow | undefined): string {
  return textOf(row?.text) || textOf(row?.toolName)
}

export function inputOf(row: ActivityRow | undefined): Record<string, unknown> {
  return isRecord(row?.input) ? row.input : asRecord(row?.toolInput)
}

export function isMcp(name: string): boolean {
  return name.toLowerCase().startsWith('mcp__')
}

export function catByName(name: string): Category | undefined {
  const lower = name.toLowerCase()
  return lower.startsWith('codex.collab') ? 'helper' : NAME_CAT[lower]
}

export function catByLabel(label: unknown): Category | '' {
  const words = textOf(label).trim()
  return LABEL_CAT.find(([, test]) => test.test(words))?.[0] ?? ''
}

export function catOf(row: ActivityRow): Category {
  const name = nameOf(row)
  return catByName(name) || catByLabel(row?.label) || catByLabel(name) || 'other'
}

/** What the step works on, uncleaned: its command, path, pattern or address. */
export function rawArg(row: ActivityRow, cat: Category): string {
  const input = inputOf(row)
  const arg = pick(input, isMcp(nameOf(row)) ? ['arg'] : (ARGS[cat] ?? []))
  const site = textOf(input.glob)
  return arg && cat === 'find' && /^https?:\/\//i.test(site) ? `${arg} · ${site}` : arg
}

/** How many files one "file_change" step stands for. */
export function changeCount(row: ActivityRow): number {
  return Number(/\bcount=(\d{1,6})\b/.exec(textOf(inputOf(row).arg))?.[1]) || 1
}

export function runsOf(rows: readonly ActivityRow[]): Run[] {
  const runs: Run[] = []
  let run: Run | undefined
  for (const row of recordsIn(rows)) {
    if (isMainAction(row)) {
      const cat = catOf(row)
      if (run?.cat !== cat) {
        run = { cat, n: 0, rows: [], at: numberOf(row.at), seq: numberOf(row.seq) }
        runs.push(run)
      }
      run.n = run.rows.push(row)
    } else if (laneOf(row) && laneOf(row) !== 'action') run = undefined
  }
  return runs
}

/** The last run of the current turn. `since`: when that began, on the cloud's clock. */
export function lastRun(rows: readonly ActivityRow[], options?: { since?: number }): Run | null {
  const turn = turnRows(recordsIn(rows), numberOf(options?.since))
  const run = runsOf(turn).at(-1)
  if (!run) return null
  run.tail = !turn.slice(turn.findLastIndex(isMainAction)).some((row) => laneOf(row) === 'speech')
  return run
}

export function pick(input: Record<string, unknown>, keys: readonly string[]): string {
  return keys.map((key) => textOf(input[key])).find(Boolean) ?? ''
}

/** One clean line of at most `max` characters. */
export function clip(text: unknown, max: number): string {
  return cutAt(textOf(text).replace(INVISIBLE, ' ').replace(/\s+/g, ' ').trim(), max)
}

export function textOf(value: unknown): string {
  return typeof value === 'object' || value === undefined ? '' : String(value)
}

export function numberOf(value: unknown): number {
  return asNumber(value) ?? 0
}

/** Both filters: a "done" row may carry no time, so the time alone would let the previous turn in. */
function turnRows(rows: ActivityRow[], since: number): ActivityRow[] {
  const afterEnd = rows.slice(rows.findLastIndex((row) => laneOf(row) === 'end') + 1)
  return since > 0 ? afterEnd.filter((row) => numberOf(row.at) >= since) : afterEnd
}

function named(cat: Category, names: string): Record<string, Category> {
  return Object.fromEntries(names.split(' ').map((name) => [name, cat]))
}
