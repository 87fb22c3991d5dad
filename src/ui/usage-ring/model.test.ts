import { expect, test } from 'vitest'
import type { AgentRow } from '@/wire/types'
import { type RingInput, ringModel } from './model'
import { fmtTok, planTitle, resetText } from './words'

const NOW = Date.UTC(2026, 0, 1)
const MINUTE = 60_000
const at = (ms: number) => new Date(NOW + ms).toISOString()
const quota = { plan: 'max', fiveHour: { util: 34, resets: at(60 * MINUTE) }, sevenDay: { util: 91 } }
const live = { ctx: 88_900, max: 1_000_000 }
const cats = [{ name: 'MCP Tools', kind: 'used' as const, tokens: 900 }]

function view(row: Partial<AgentRow>, more?: Partial<RingInput>) {
  const input = { dashAt: NOW, liveAt: 0, now: NOW, busy: false, hasMsgs: false, ...more }
  return ringModel({ ...input, row: { agentKind: 'claude-code', ...row } })
}

test.each<[string, Partial<AgentRow>, Partial<RingInput>, string, object]>([
  ['a reading', { quota }, { live }, '88.9k / 1M (9%)', { from: 'ctx', tone: 'ok' }],
  ['a sliver', {}, { live: { ctx: 5, max: 1000 } }, '5 / 1k (<1%)', { tone: 'ok' }],
  ['three quarters', {}, { live: { ctx: 75, max: 100 } }, '75 / 100 (75%)', { tone: 'warn' }],
  ['an overflow', {}, { live: { ctx: 120, max: 100 } }, '120 / 100 (100%)', { pct: 100, tone: 'hot' }],
  ['no window', { quota }, { live: { ctx: 5, max: 0 } }, 'Not read yet', { from: 'plan', pct: 34 }],
  ['a window without a count', {}, { live: { max: 100 } }, 'Not read yet', { pct: null }],
  ['a compaction', { quota, usage: { mark: 'compact' } }, { live }, 'Not read since compacting', { pct: null }],
  ['a dashboard that says there is none', { usage: null }, { live, liveAt: NOW - 1 }, 'Not read yet', { pct: null }],
  ['a frame after that dashboard', { usage: null }, { live, liveAt: NOW + 1 }, '88.9k / 1M (9%)', { from: 'ctx' }],
  ['Codex, not vouched for', { agentKind: 'codex', quota }, { live }, '', { from: 'plan' }],
  [
    'Codex, offline',
    { agentKind: 'codex', ctxOk: 1, online: false, usage: live },
    {},
    '88.9k / 1M (9%)',
    { from: 'ctx' },
  ],
])('the ring with %s', (_, row, input, text, ring) => {
  expect(view(row, input)).toMatchObject({ ctx: { text }, ring })
})

test('there is no ring for another engine, nor an empty one for Codex', () => {
  expect([view({ agentKind: 'aider', quota }, { live }), view({ agentKind: 'codex' }, { live })]).toEqual([
    undefined,
    undefined,
  ])
})

test.each([
  [
    { ...live, detail: { cats, auto: 118_900 } },
    { cats: [{ label: 'MCP tools' }], auto: 'Auto-compacting soon' },
  ],
  [{ ...live, detail: { cats, auto: 118_901 } }, { auto: '30k until auto-compact' }],
])('the breakdown of %j', (usage, shown) => {
  expect(view({ usage }, { live })?.ctx).toMatchObject(shown)
  expect(view({ usage }, { live: { ...live, ctx: 90_000 } })?.ctx).not.toHaveProperty('cats')
})

test.each<[string, AgentRow['quota'], number, string[]]>([
  ['fresh', { ...quota, ageMs: 290_000 }, 10_000, ['Current session 34%', 'Weekly · all models 91%']],
  ['too old by now', { ...quota, ageMs: 290_000 }, 20_000, []],
  ['of no known age, one of them reset', quota, 60 * MINUTE, ['Weekly · all models 91%']],
  [
    'listed',
    {
      ...quota,
      limits: [
        { kind: 'weekly_opus', name: 'Opus', pct: 0 },
        { kind: 'x', pct: Number.NaN },
        { kind: 'y', pct: 5 },
      ],
    },
    0,
    ['Weekly · Opus 0%', 'Usage limit 5%'],
  ],
])('plan figures that are %s', (_, figures, laterMs, rows) => {
  const plan = view({ quota: figures }, { now: NOW + laterMs })?.plan
  expect([plan?.title, plan?.rows.map(({ label, text }) => `${label} ${text}`)]).toEqual(['Plan usage · Max', rows])
})

test.each([
  [30_000, 'Resets in 1 min'],
  [59 * MINUTE + 20_000, 'Resets in 1 hr'],
  [120 * MINUTE + 20_000, 'Resets in 2 hr'],
  [130 * MINUTE, 'Resets in 2 hr 10 min'],
  [1439 * MINUTE + 40_000, /^Resets \w{3}.* \d+:\d\d/],
])('a reset in %d ms', (ms, text) => {
  expect(resetText(at(ms), NOW)).toMatch(typeof text === 'string' ? new RegExp(`^${text}$`) : text)
})

test('token counts and plan names', () => {
  expect([950, 999_949, 999_950, 1_050_000, -3].map(fmtTok)).toEqual(['950', '999.9k', '1M', '1.1M', '0'])
  const titles = [
    ['MAX', 'default_claude_max_20x'],
    ['plus', 'max_2000x'],
    ['max_5x', 'max_5x'],
  ]
  expect(titles.map(([plan, tier]) => planTitle(plan, tier))).toEqual(['Max (20x)', 'Plus', ''])
})
