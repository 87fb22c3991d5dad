/*
 * Feeds hand-made rows, work records and diff answers to the activity rules and compares the
 * English sentences and numbers that come back. The cases follow the data: live rows are gathered
 * into runs and worded, finished steps are split into a summary and an edits card, and a
 * computer's answer about an edit becomes numbered rows or a patch. The later cases cover what the
 * desktop asks for and how ended tasks are summed up. The rules share one word lookup, set before
 * the tests run, and some read optional globals, which single tests stub.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { lookUp } from '@/i18n'
import { type ActivityRow, ActivityHumanize as rules } from './activity-humanize'
import { ViewHumanize } from './humanize'
import { WorkSay } from './work-say'

// The expected strings are the catalogue's English sentences, so both modules need its lookup
// before the first case is worded.
rules.useT(lookUp)
WorkSay.useT(lookUp)
// A stub left behind would change later results: the launch line is expected to be null as long as
// no HelperStore exists.
afterEach(() => void vi.unstubAllGlobals())

/**
 * `more` is spread last, so a case can add a time, a parent or an id, or even replace the kind.
 */
const tool = (text: string, input?: object, more?: ActivityRow): ActivityRow => ({ kind: 'tool', text, input, ...more })
/** Capitalised words are tools, the others kinds of rows. */
const rows = (words: string) => words.split(' ').map((word) => (/^[A-Z]/.test(word) ? tool(word) : { kind: word }))
const steps = (words: string) => words.split(' ').map((t) => ({ t }))
/**
 * A missing list stays undefined instead of becoming empty, so a case can tell "no card" from "a
 * card without lines".
 */
const texts = (list?: { text: string }[]) => list?.map(({ text }) => text)

describe('runs and their sentences', () => {
  // Each case gives the rows, then the sentences while running and when done. Narration ends a
  // run, so Bash Bash narration Bash gives runs of 2 and 1, whereas output between commands leaves
  // one run of 3. A row with a parent neither counts nor divides. The same skill twice is named
  // once; two different ones are only counted. A tool called "constructor" must end up as a plain
  // step, not as something found on an object's prototype.
  test.each<[ActivityRow[], string[], string[]]>([
    [
      rows('Bash Bash narration Bash'),
      ['Running command #2', 'Running a command'],
      ['Ran commands (2)', 'Ran commands (1)'],
    ],
    [rows('Bash Bash output Bash'), ['Running command #3'], ['Ran commands (3)']],
    [[tool('Bash'), tool('Read', {}, { parent: 'p' }), tool('跑 ls')], ['Running command #2'], ['Ran commands (2)']],
    [[tool('Skill', { skill: 'pdf' }), tool('Skill', { name: 'pdf' })], ['Used skill pdf'], ['Used skill pdf']],
    [[tool('Skill', { skill: 'pdf' }), tool('Skill', { skill: 'xlsx' })], ['Used skills (2)'], ['Used skills (2)']],
    [rows('Workflow Task Task'), ['Running a workflow, ran subagents (2)'], ['Ran workflows (1), ran subagents (2)']],
    [rows('Task Workflow'), ['Ran subagents (1), running a workflow'], ['Ran subagents (1), ran workflows (1)']],
    [[tool('Workflow', { desc: 'audit' })], ['Running workflow “audit”'], ['Ran workflow “audit”']],
    [[tool('constructor')], ['Working'], ['Steps done (1)']],
  ])('case %#', (given, present, past) => {
    const said = (done: boolean) => rules.runsOf(given).map((run) => rules.sentence(run, done).text)
    expect([said(false), said(true)]).toEqual([present, past])
  })

  // A leading space does no harm. "Working" counts only as the whole label: with a word after it,
  // the label has no category.
  test.each([
    ['Searching the web for x', 'web'],
    [' Searching files', 'find'],
    ['Working', 'other'],
    ['Working hard', ''],
  ])('the label "%s" is of the category "%s"', (label, cat) => expect(rules.catByLabel(label)).toBe(cat))

  test('the last run belongs to the current turn, and is its tail until something is said', () => {
    // `done` closes the turn, so only the second Bash counts and n is 1, not 2. The output after
    // it leaves the run at the tail, while thinking, in the next check, does not.
    expect(rules.lastRun(rows('Bash done Bash output'))).toMatchObject({ cat: 'run', n: 1, tail: true })
    expect(rules.lastRun(rows('Read thinking'))?.tail).toBe(false)
    expect(rules.lastRun([tool('Bash', {}, { at: 5 })], { since: 6 })).toBeNull()
  })

  // The web_search line shows only a count and leaves the query out. In the last case the
  // invisible character goes and the line break becomes a space; "a", the space and 158 of the 200
  // letters make 160 characters, and then comes the ellipsis.
  test.each<[ActivityRow, string]>([
    [tool('ToolSearch'), 'Use ToolSearch'],
    [tool('跑 ls -la'), 'Run commands (1)'],
    [tool('Read', { path: 'src/app/main.c/' }), 'Read main.c'],
    [tool('file_change', { arg: 'file_change count=3' }), 'Edit files (3)'],
    [tool('web_search', { arg: 'web_search q=secret' }), 'Web lookups (1)'],
    [tool('WebSearch', { query: 'weather' }), 'Web search weather'],
    [tool('mcp_tool_call', { arg: 'mcp docs.search q=x' }), 'Use docs.search'],
    [tool('mcp_tool_call', { arg: 'mcp -.-' }), 'Steps (1)'],
    [tool('mcp__docs', { arg: 'x' }), 'Use mcp__docs · x'],
    [tool('Bash', { cmd: `a\u200b\n${'b'.repeat(200)}` }), `Run a ${'b'.repeat(158)}…`],
  ])('step line %#', (row, text) => expect(rules.stepOf(row).text).toBe(text))

  test('times', () => {
    // Parts of a second are dropped, so 59,999 ms is still 59s. Minutes never turn into hours, and
    // a negative duration gives no text.
    expect([59_999, 60_000, 7_200_000, -1].map(rules.elapsedText)).toEqual(['59s', '1m 0s', '120m 0s', ''])
    // A start of 0 means unknown and gives nothing, but a start later than `now`, here 9000
    // against 1000, is held at 0s.
    expect([rules.sinceText(0), rules.sinceText(9000, 1000), rules.clockText(0)]).toEqual(['', '0s', ''])
    // The date is built from local parts, so the expected clock time holds in whatever time zone
    // the test runs.
    expect(rules.clockText(new Date(2026, 0, 1, 9, 5, 3).getTime())).toBe('09:05:03')
  })
})

describe('finished work', () => {
  test('edits stay out of the summary, and rubbish out of both', () => {
    // The two Bash steps are not adjacent and still add up to 2, for finished work is counted over
    // the whole list. The null and the 7 are passed over.
    const view = rules.workView({ steps: [...steps('Bash Read Bash Grep Edit Task workflow'), null, 7] })
    expect(view?.sum?.text).toBe('Ran commands (2), read files (1), searched (1), ran subagents (1), ran workflows (1)')
    expect(view?.edits?.head).toBe('Edited files (1)')
    expect([null, 'x', { steps: 3 }].map((work) => rules.workView(work))).toEqual([null, null, null])
  })

  test('steps that were left out are counted, and marked where they lay', () => {
    // The counts by tool claim 16 steps, but only 10 were skipped. Bash takes 4 and Edit 3, which
    // leaves 3 of the 9 for Read; with the one listed, that makes 4 files read. The marks divide
    // the same 10: 7 in the summary and 3 among the edits.
    const work = { steps: steps('Grep Edit Read'), skipped: 10, skippedBy: { Bash: 4, Edit: 3, Read: 9 } }
    const view = rules.workView(work)
    expect(view?.sum?.text).toBe('Searched (1), ran commands (4), read files (4)')
    expect(texts(view?.sum?.steps)).toEqual(['Search (1)', 'Steps (7)', 'Read files (1)'])
    expect(texts(view?.edits?.steps)).toEqual(['Steps (3)', 'Edit files (1)'])
    // Without counts by tool, the skipped steps can only be called steps done.
    expect(rules.workView({ steps: steps('Read'), skipped: 5 })?.sum?.text).toBe('Read files (1), steps done (5)')
  })

  const edit = (more: object, a = 'src/a.ts') => ({ t: 'Edit', a, ...more })
  const eight = Array.from('abcdefgh', (name) => edit({ add: 1, del: 1, u: name }, name))
  // A sum with one part unknown is null, not too small: the second edit lacks `add`, while `del`
  // still comes to 2. A failed edit adds nothing to its file. Eight files show 6 and leave 2; when
  // the cloud counts 9, 3 are left. Of 25 edits to one file 20 ids are kept, ending with the last
  // edit, each cut to its final 12 letters and digits.
  test.each<[string, object, object]>([
    ['counts add up', { steps: [edit({ add: 3, del: 0 }), edit({ add: '2', del: 1 })] }, { total: { add: 5, del: 1 } }],
    ['half a count is none', { steps: [edit({ add: 3, del: 1 }), edit({ del: 1 })] }, { total: { add: null, del: 2 } }],
    ['a failed edit', { steps: [edit({ err: 1 }), edit({ add: 4, del: 1 })] }, { files: [{ name: 'a.ts', add: 4 }] }],
    [
      'nameless files',
      { steps: [{ t: 'file_change', a: 'count=3' }, edit({ add: 1 })] },
      { n: 4, total: null, more: 0 },
    ],
    ['more than fit', { steps: eight }, { n: 8, more: 2, show: { length: 6 } }],
    [
      'the cloud’s books',
      { steps: eight, ed: { f: 9, x: 1, add: 70 } },
      {
        head: 'Edited files (10)',
        more: 3,
        total: { add: 70 },
        files: { 0: { add: null } },
        diff: { 0: { part: true } },
      },
    ],
    [
      'too many edits of a file',
      { steps: Array.from({ length: 25 }, (_, n) => edit({ u: `toolu/0123456789.${n}` })) },
      { diff: [{ ids: { length: 20, 19: '012345678924' }, part: true }] },
    ],
  ])('edited files: %s', (_, work, card) => expect(rules.workView(work)?.edits).toMatchObject(card))

  test('the code check says what it found, and why it did not run', () => {
    const lines = (...reports: object[]) =>
      texts(rules.workView(null, { reports: reports.map((report) => ({ report })) })?.health?.steps)
    const timeout = { ran: false, reasonCode: 'timeout' }
    // Headings such as "Report 1" appear only when there is more than one report.
    expect(lines({ ...timeout, reasonArgs: { ms: 30 } }, { ran: true, scannedFiles: 12, oversized: [] })).toEqual([
      'Report 1',
      "Couldn't check this time: Didn't finish within the 30 ms check budget; no partial result",
      'Report 2',
      'Checked 12 files',
      'none oversized',
    ])
    expect(lines({ ...timeout, reason: 'slow' })).toEqual(["Couldn't check this time: slow"])
    // The null entry counts among the 2 listed files but gets no line, since it has neither path
    // nor length.
    expect(lines({ ran: true, oversized: [{ path: 'a', lines: 900 }, null] })).toEqual([
      'Listed 2 oversized files',
      'a, 900 lines',
    ])
    expect(lines(...Array(9).fill(timeout))?.at(-1)).toBe('Showing only the first 8 reports')
    expect(lines({ scannedFiles: 1 })).toBeUndefined()
  })

  test('what was said stands among the steps by its time, and is never counted', () => {
    const say = (x: string, at?: number) => ({ t: 'say', x, at })
    const work = {
      steps: [say('timeless'), say('last', 300), { t: 'Bash', at: 100 }, say('then', 150), { t: 'Read', at: 200 }],
    }
    // Timed notes are placed by their time: 150 falls between the steps at 100 and 200. The note
    // without a time stays just before "last", its neighbour in the input. `lastAt` is 300, taken
    // from a note and not from a step.
    const view = WorkSay.view(work)
    expect([view?.sum?.text, view?.lastAt]).toEqual(['Ran commands (1), read files (1)', 300])
    expect(texts(view?.sum?.steps)).toEqual(['Run commands (1)', 'then', 'Read files (1)', 'timeless', 'last'])
    expect(WorkSay.view({ steps: [say('a'), { t: 'Edit' }] })).toMatchObject({
      sum: { text: 'Process · 1 notes' },
      edits: { n: 1 },
    })
    expect(WorkSay.view({ steps: [say('  ')] })).toBeNull()
  })
})

describe('changes', () => {
  const ok = (...items: unknown[]) => ({ status: 'ok', items })
  // The header numbers are fixed and need not match the lines given; the row numbers start from
  // them.
  const changed = (...lines: string[]) => ({ st: 'ok', hunks: [{ os: 10, ol: 2, ns: 10, nl: 3, lines }] })

  test('are numbered on both sides, and copied as a patch', () => {
    const answer = ok(changed(' a', '-b', '+c', '\\ No newline', '+d'))
    expect(rules.diffView(answer).blocks[0]?.rows.map(Object.values)).toEqual([
      ['hunk', 0, 0, '@@ −10,2 +10,3 @@'],
      ['ctx', 10, 10, 'a'],
      ['del', 11, 0, 'b'],
      ['add', 0, 11, 'c'],
      ['meta', 0, 0, 'No newline'],
      ['add', 0, 12, 'd'],
    ])
    // The item names no path, so the patch takes `f`. Its header has a plain hyphen, which patch
    // tools expect, where the rows show a true minus sign.
    expect(rules.diffText(answer, 'f')).toBe('--- a/f\n+++ b/f\n@@ -10,2 +10,3 @@\n a\n-b\n+c\n\\ No newline\n+d\n')
    expect(rules.diffText({ ...answer, status: 'rejected' }, 'f')).toBe('')
  })

  test('a long one is folded until asked for', () => {
    // The hunk header counts as a row: 449 lines make 450, of which 200 show and 250 are folded,
    // while 399 make exactly 400 and stay whole.
    const answer = ok(changed(...Array(449).fill('+x')), changed(...Array(399).fill('+x')))
    const sizes = (unfolded = {}) =>
      rules.diffView(answer, false, unfolded).blocks.map((b) => [b.head, b.rows.length, b.more])
    expect(sizes()).toEqual([
      ['Edit 1', 200, 250],
      ['Edit 2', 400, 0],
    ])
    expect(sizes({ 0: true })[0]).toEqual(['Edit 1', 450, 0])
  })

  // When all blocks would say the same, the sheet says it once and has no blocks. A refusal hides
  // the items sent with it, an unknown reason is a plain failure, and a null item counts as gone.
  test.each<[unknown, string]>([
    [undefined, 'timeout'],
    [{ status: 'rejected', reason: 'rate_limited', items: [changed('+x')] }, 'busy'],
    [{ status: 'rejected', reason: 'constructor' }, 'fail'],
    [{ status: 'ok', items: 'x' }, 'fail'],
    [ok({ st: 'none' }, { st: 'none', why: 'agent' }), 'none'],
    [ok({ st: 'gone' }, null), 'gone'],
    [ok({ st: 'ok', hunks: [] }), 'same'],
  ])('one sentence stands for the whole of %j', (answer, key) => {
    expect(rules.diffView(answer)).toEqual({ note: lookUp(`acw.diff.${key}`), blocks: [], part: '' })
  })
})

describe('for the desktop', () => {
  test('a known label of another category is newer than the rows; an unknown one is not', () => {
    // "Reading a.ts" belongs to another category than the Bash rows and replaces them with a count
    // of 1. "pdf" has no category and "Running ls" has the same one, so the rows' count of 2
    // stands.
    const now = (activity: string) => rules.ofAgent({ busy: true, activity }, rows('Bash Bash'))?.text
    expect(['Reading a.ts', 'pdf', 'Running ls'].map(now)).toEqual([
      'Reading files (1)',
      'Running command #2',
      'Running command #2',
    ])
  })

  test('the card above a log', () => {
    const done = { kind: 'done', ok: true, durationMs: 61_000 }
    // The output after `done` does not hide the outcome, but a tool step after it does: work has
    // begun again and there is no card.
    expect(rules.cardOf(false, {}, [done, { kind: 'output' }])?.head).toBe('Done · 1m 1s')
    expect(rules.cardOf(null, {}, [done, tool('Bash')])).toBeNull()
    vi.stubGlobal('OrbSource', { serverNow: () => 6000 })
    expect(rules.cardOf(true, { startedAt: 1000 }, [])?.head).toBe('Still working · 5s so far')
  })

  test('launch lines need the store of background tasks', () => {
    const launch = tool('Task', {}, { tuid: 'u' })
    expect(rules.helperLine(launch)).toBeNull()
    vi.stubGlobal('HelperStore', {
      byToolUse: () => ({ kind: 'team', name: 'audit', state: 'running', lanesTotal: 3 }),
    })
    expect(rules.helperLine(launch)?.text).toBe('Ran workflow “audit” · 3 subagents so far')
    // By its tool name the Task row would be a sub-agent; the store knows the launch as a team, so
    // it counts as a workflow. The 2 are steps without rows.
    expect(rules.summaryOf([launch], 2)?.text).toBe('Ran workflows (1), steps done (2)')
  })

  test('chat items are merged by tool, and regrouped by category', () => {
    const log = [
      tool('Read', { path: 'a.txt' }, { at: 7 }),
      ...rows('output Read Grep Glob Bash'),
      { kind: 'narration', text: ' Now the tests ' },
      tool('Edit', { file_path: '/src/main.c' }),
      ...rows('thinking One Two error'),
      tool('rm -rf /'),
    ]
    // Merging goes by tool, so Grep and Glob stay apart here and become "Searched (2)" only when
    // regrouped. The raw command in the last row must not show; it reads "Did a step".
    const items = ViewHumanize.forChat(log, lookUp)
    expect(texts(items)?.join('|')).toBe(
      'Read 2 files|Searched|Looked for files|Ran a command|Now the tests|Edited main.c|Used it 2 times|Did a step',
    )
    // The Bash row has no time of its own and takes the last one known, 7.
    expect(items[3]?.at).toBe(7)
    expect(texts(rules.regroup(items))?.slice(0, 4)).toEqual([
      'Read files (2)',
      'Searched (2)',
      'Ran commands (1)',
      'Now the tests',
    ])
    // Called without a lookup, the function uses its built-in Chinese words; the lookup of the
    // earlier call is not kept.
    expect(texts(ViewHumanize.forChat(rows('CronCreate CronCreate')))).toEqual(['定了个时间点再做 2 个时间点'])
  })
})

test('tasks that ended together are summed up by kind and outcome', () => {
  const ended = (...tasks: string[]) =>
    rules.endedText(tasks.map((one) => ({ kind: one.split(' ')[0], state: one.split(' ')[1] })))
  // Completed comes before failed whatever the order of the tasks. Mixed kinds, as in the next
  // check, share a general name, and a state that is no ending counts as unknown.
  expect(ended('cmd failed', 'cmd done', 'cmd done')).toBe('Background commands completed (2), failed (1)')
  expect(ended('team running', 'agent stopped')).toBe('Background tasks stopped (1), status unknown (1)')
  expect(ended()).toBe('')
})
