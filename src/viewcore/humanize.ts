/**
 * Which rows of an agent's activity belong in a chat, and how a tool call reads there: "Edited main.c", "Read 3 files".
 * The tool's name alone decides, and no command line ever reaches the text. For the desktop app's chat window.
 */

import { recordsIn } from '@/util/read'
import { table } from '@/util/table'
import { type ActivityRow, inputOf, nameOf, numberOf, textOf } from './activity-humanize/rows'
import { baseName, cutAt, fill, INVISIBLE, isIdentifier, type TranslatorOption, textOr } from './wording'

export interface ActionPhrase {
  verb: string
  obj: string
  unit: string
  known: boolean
  text: string
  /** The phrase id, on which its catalogue keys are built. */
  vid: string
  row: ActivityRow
}

/**
 * One sentence for a run of adjacent calls. `n` is how many calls it stands for, and `rows` keeps
 * their source rows in order.
 */
export interface MergedAction {
  text: string
  n: number
  rows: ActivityRow[]
}

/**
 * `n` and `rows` are present on action items only; speech and notices carry just their text and
 * place.
 */
export interface ChatItem extends Partial<MergedAction> {
  lane: 'speech' | 'notice' | 'action'
  voice: 'say' | 'think' | 'bad' | ''
  text: string
  at: number
  seq: number
}

const OBJECT_MAX = 40

const LANES = table<{ lane: ChatItem['lane'] | 'raw'; voice: ChatItem['voice'] }>({
  narration: { lane: 'speech', voice: 'say' },
  thinking: { lane: 'speech', voice: 'think' },
  tool: { lane: 'action', voice: '' },
  error: { lane: 'notice', voice: 'bad' },
  output: { lane: 'raw', voice: '' },
  log: { lane: 'raw', voice: '' },
})

/** A tool without argument keys never shows an argument. */
const TOOLS = table<[vid: string, ...argumentKeys: string[]]>({
  Read: ['read', 'file_path', 'path', 'notebook_path'],
  NotebookRead: ['read', 'notebook_path', 'path'],
  Edit: ['edit', 'file_path', 'path'],
  NotebookEdit: ['edit', 'notebook_path', 'path'],
  Write: ['write', 'file_path', 'path'],
  Bash: ['bash'],
  Grep: ['grep', 'pattern'],
  Glob: ['glob', 'pattern'],
  WebFetch: ['webfetch', 'url'],
  WebSearch: ['websearch', 'query'],
  Task: ['task', 'description', 'desc'],
  Agent: ['task', 'description', 'desc'],
  TodoWrite: ['todo'],
  Skill: ['skill', 'skill'],
  Workflow: ['workflow'],
  CronCreate: ['cronset', 'prompt'],
  CronDelete: ['crondel'],
  ScheduleWakeup: ['wakeup', 'reason'],
  Monitor: ['monitor'],
  ToolSearch: ['toolsearch'],
})

/** The built-in words of each phrase. */
const PHRASES = table<[verb: string, unit: string]>({
  read: ['读了', '个文件'],
  edit: ['改了', '个文件'],
  write: ['写了', '个文件'],
  bash: ['跑了', '条命令'],
  grep: ['搜了', '次'],
  glob: ['找了', '次'],
  webfetch: ['打开了', '个网页'],
  websearch: ['上网查了', '次'],
  task: ['派了一个小工去做', '个小工'],
  todo: ['记了一下要做的事', '次'],
  skill: ['用了技能', '次'],
  workflow: ['派了一队帮手去做', '次'],
  cronset: ['定了个时间点再做', '个时间点'],
  crondel: ['取消了一个定时', '个定时'],
  wakeup: ['约了过一会儿再来', '次'],
  monitor: ['盯着一样东西等它变', '样东西'],
  toolsearch: ['找了一下工具', '次工具'],
  unknown: ['用了', '次'],
})

export const ViewHumanize = {
  classify,
  actionOf,
  mergeRuns,
  forChat,
  KNOWN_TOOLS: Object.keys(TOOLS),
  VIDS: Object.keys(PHRASES),
}
Object.assign(globalThis, { ViewHumanize })

/**
 * A kind missing from the table is treated as raw, so it stays out of the chat. `known` tells it
 * apart from `output` and `log`, which are raw on purpose.
 */
function classify(row: ActivityRow) {
  const found = LANES[textOf(row?.kind)]
  return { lane: found?.lane ?? 'raw', voice: found?.voice ?? '', known: found !== undefined }
}

function actionOf(row: ActivityRow, opts?: TranslatorOption): ActionPhrase {
  const name = nameOf(row) || textOf(row?.label)
  const known = name in TOOLS
  const [vid, ...keys] = TOOLS[name] ?? ['unknown']
  const [ownVerb = '', unit = ''] = PHRASES[vid] ?? []
  const verb = textOr(opts, `hum.verb.${vid}`, ownVerb)
  const obj = cleaned(known ? argObj(row, keys) : isIdentifier(name) ? name : '')
  // An unlisted tool has no phrase of its own, so its name becomes the object, but only if it
  // looks like an identifier. Otherwise the sentence is the neutral `hum.act_none`.
  const bare = known ? verb : textOr(opts, 'hum.act_none', '做了一步')
  // Read with `file_path` "src/main.c" gives "读了 main.c". Bash lists no argument keys, so its
  // object is empty and only the verb "跑了" remains.
  const text = obj ? fill(textOr(opts, `hum.act.${vid}`, `${ownVerb} {obj}`), { obj }) : bare
  return { verb, obj, unit, known, text, vid, row }
}

/** Adjacent calls of one kind become one sentence. */
function mergeRuns(acts: readonly (Partial<ActionPhrase> | null)[], opts?: TranslatorOption): MergedAction[] {
  const groups: Partial<ActionPhrase>[][] = []
  for (const act of Array.isArray(acts) ? acts : []) {
    const group = groups.at(-1)
    const first = group?.[0]
    // Comparing with the first of the group is enough, since members all share its kind. Unlisted
    // tools share the id `unknown`, so two different ones in a row merge too. A null entry starts
    // a group of its own.
    if (act && first && (act.vid || act.verb) === (first.vid || first.verb) && act.known === first.known)
      group.push(act)
    else groups.push([act ?? {}])
  }
  return groups.map((group) => mergedItem(group, opts))
}

/**
 * Tool calls are held back in `calls` until speech or a notice arrives, then come out merged ahead
 * of it. Raw rows are skipped without a flush, so output between two calls does not split their
 * run.
 */
function forChat(rows: readonly ActivityRow[], opts?: TranslatorOption): ChatItem[] {
  const items: ChatItem[] = []
  const calls: ActivityRow[] = []
  const placeOf = (row?: ActivityRow) => ({ at: numberOf(row?.at), seq: numberOf(row?.seq) })
  function flush(): void {
    // Read before `splice` empties `calls`. Every item of this flush gets the place of its first
    // call: Read, Read, Bash at seq 4, 5, 6 give two items, both with seq 4.
    const place = placeOf(calls[0])
    const acts = calls.splice(0).map((row) => actionOf(row, opts))
    for (const merged of mergeRuns(acts, opts)) items.push({ lane: 'action', voice: '', ...merged, ...place })
  }
  for (const row of recordsIn(rows)) {
    const { lane, voice } = classify(row)
    if (lane === 'action') calls.push(row)
    else if (lane !== 'raw') {
      // Comes before the check for text, so even a blank narration row ends the run.
      flush()
      const text = textOf(row.text).trim()
      if (text) items.push({ lane, voice, text, ...placeOf(row) })
    }
  }
  // Calls after the last spoken row would otherwise be lost.
  flush()
  return items
}

function mergedItem(group: Partial<ActionPhrase>[], opts: TranslatorOption): MergedAction {
  const { text = '', vid = '', verb = '', unit = '' } = group[0] ?? {}
  const n = group.length
  const rows = group.flatMap(({ row }) => row ?? [])
  // A lone call keeps its full sentence, object included; only a real run is reduced to a count.
  if (n === 1) return { text, n, rows }
  const own = PHRASES[vid]
  // The pair for `read` joins to "读了 {n} 个文件", which for three calls reads "读了 3 个文件". Without a
  // built-in phrase, the first act's own verb and unit are used.
  const template = own ? textOr(opts, `hum.merge.${vid}`, own.join(' {n} ')) : `${verb} {n} ${unit}`
  return { text: fill(template, { n }), n, rows }
}

/**
 * The order of `keys` is the priority: the first with non-empty text wins. Paths are cut to the
 * file name; with no match the result is empty.
 */
function argObj(row: ActivityRow, keys: string[]): string {
  const input = inputOf(row)
  const key = keys.find((one) => textOf(input[one])) ?? ''
  return key.endsWith('path') ? baseName(textOf(input[key])) : key && textOf(input[key])
}

function cleaned(text: string): string {
  // Invisible characters go first, so that spaces on either side of one still collapse into a
  // single space. Cutting comes last, so the limit applies to the text as shown.
  return cutAt(text.replace(INVISIBLE, '').replace(/\s+/g, ' ').trim(), OBJECT_MAX)
}
