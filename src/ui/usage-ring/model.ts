/** What the usage ring and its sheet show of one thread. No number is made up: what was not read says so. */

import { type MessageKey, t } from '@/i18n'
import { asNumber, asText, recordsIn } from '@/util/read'
import { table } from '@/util/table'
import { type CompactVerdict, ViewCompact } from '@/viewcore/compact-rule'
import type { AgentRow, UsageReading } from '@/wire/types'
import { type PlanPart, planPart } from './plan'
import { contextTone, fmtTok, pctText, type Tone } from './words'

export interface RingInput {
  /** The agent's row in the dashboard, and when that dashboard came. */
  row?: Partial<AgentRow>
  dashAt: number
  /** The latest reading that the app holds, and when a usage frame or a reset last came. */
  live?: UsageReading
  liveAt: number
  now: number
  /** The thread is replying to the user. */
  busy: boolean
  hasMsgs: boolean
}

export interface RingView {
  ring: { pct: number; tone: Tone; from: 'ctx' | 'plan' } | { pct: null; tone: 'none'; from: 'none' }
  ctx: ContextRead | ContextUnread
  plan: PlanPart
  compact: CompactVerdict
}

export interface ContextRead {
  state: 'ok'
  text: string
  used: number
  max: number
  pct: number
  tone: Tone
  cats?: Category[]
  /** How far it is until the engine compacts by itself. */
  auto?: string
  note?: string
}

interface ContextUnread {
  /** "na": this engine's readings cannot be trusted, and are not drawn at all. */
  state: 'reset' | 'compact' | 'none' | 'na'
  text: string
}

export interface Category {
  label: string
  kind: string
  tokens: number
  text: string
}

const AUTO_SOON_TOKENS = 30_000

const CATEGORY_KEYS = table<MessageKey>({
  'system prompt': 'ring.cat.sysprompt',
  'system tools': 'ring.cat.systools',
  'mcp tools': 'ring.cat.mcp',
  'custom agents': 'ring.cat.agents',
  'memory files': 'ring.cat.memory',
  skills: 'ring.cat.skills',
  messages: 'ring.cat.messages',
  'slash commands': 'ring.cat.slash',
  'free space': 'ring.cat.free',
  'autocompact buffer': 'ring.cat.buffer',
})

/** Nothing for a thread that has no ring. */
export function ringModel(input: RingInput): RingView | undefined {
  const { row = {}, dashAt, now } = input
  const kind = asText(row.agentKind).toLowerCase()
  const codex = !kind.includes('claude')
  if (codex && !kind.includes('codex')) return undefined

  // Unless its connector vouches for them, a Codex reading is the sum of a turn, not what the context holds.
  const ctx: RingView['ctx'] = codex && !row.ctxOk ? { state: 'na', text: '' } : contextPart(input)
  const plan = planPart(row.quota ?? {}, dashAt, now)
  if (codex && plan.state !== 'ok') plan.state = 'na'
  if (plan.state === 'na' && ctx.state !== 'ok') return undefined
  if (row.online === false) {
    plan.note = t('ring.offline')
    if (ctx.state === 'ok') ctx.note = plan.note
  }
  return { ring: ringOf(ctx, plan), ctx, plan, compact: ViewCompact.of(ctx, input, row, t) }
}

/** After a compaction or a new conversation it stays empty: it must not grow just when the user has made room. */
function ringOf(ctx: RingView['ctx'], { rows }: PlanPart): RingView['ring'] {
  if (ctx.state === 'ok') return { pct: ctx.pct, tone: ctx.tone, from: 'ctx' }
  const row = ctx.state === 'none' || ctx.state === 'na' ? (rows.find(({ session }) => session) ?? rows[0]) : undefined
  return row ? { pct: row.pct, tone: row.tone, from: 'plan' } : { pct: null, tone: 'none', from: 'none' }
}

function contextPart(input: RingInput): RingView['ctx'] {
  const reading = readingThatCounts(input)
  const reported = input.row?.usage
  const max = asNumber(reading?.max) ?? 0
  const tokens = asNumber(reading?.ctx)
  if (max <= 0 || tokens === undefined) {
    const state = reported?.mark === 'reset' || reported?.mark === 'compact' ? reported.mark : 'none'
    return { state, text: t(`ring.ctx.${state}`) }
  }
  const used = Math.max(tokens, 0)
  const pct = Math.min((used * 100) / max, 100)
  const text = `${fmtTok(used)} / ${fmtTok(max)} (${pctText(pct)})`
  // A breakdown never stands beside a reading that it was not measured with.
  const detail = reported?.ctx === used && reported.max === max ? detailOf(reported.detail, used) : {}
  return { state: 'ok', text, used, max, pct, tone: contextTone(pct), ...detail }
}

/** Whichever of the dashboard and the usage frames spoke last. */
function readingThatCounts({ row = {}, dashAt, live, liveAt }: RingInput): UsageReading | undefined {
  const keptByCloud = row.online === false && row.ctxOk === 1 && row.agentKind === 'codex'
  if (keptByCloud) {
    const resetMeanwhile = liveAt > 0 && liveAt === dashAt && !live?.max
    return liveAt > dashAt || resetMeanwhile ? live : (row.usage ?? undefined)
  }
  const voided = row.usage === null || row.usage?.mark !== undefined
  return voided && dashAt > liveAt ? undefined : live
}

function detailOf(detail: UsageReading['detail'], used: number): Pick<ContextRead, 'cats' | 'auto'> {
  const cats = recordsIn(detail?.cats).map(({ name, kind, tokens }) => {
    const key = CATEGORY_KEYS[asText(name).toLowerCase()]
    const count = asNumber(tokens)
    return {
      label: key ? t(key) : asText(name),
      kind,
      tokens: count ?? 0,
      text: count === undefined ? '—' : fmtTok(count),
    }
  })
  if (cats.length === 0) return {}
  const limit = asNumber(detail?.auto) ?? 0
  if (limit <= 0) return { cats }
  const left = limit - used
  return { cats, auto: left <= AUTO_SOON_TOKENS ? t('ring.auto.soon') : t('ring.auto.left', { n: fmtTok(left) }) }
}
