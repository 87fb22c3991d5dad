/** An agent's context window: it fills with every turn, and "/compact" makes room again. */

import type { AgentRow, ContextCategory, UsageReading } from '@/wire/types'
import { announceDashboard } from './dashboard'
import type { Turn } from './turns/turn'

export const COMPACT_COMMAND = '/compact'

const WINDOW_TOKENS = 200_000
const TOKENS_PER_TURN = 1200
const BUFFER_TOKENS = 40_000
const COMPACT_MS = 4000

/** What an engine holds before the first word is said. */
const FURNITURE: ContextCategory[] = [
  { name: 'System prompt', kind: 'used', tokens: 3100 },
  { name: 'System tools', kind: 'used', tokens: 15_200 },
  { name: 'Memory files', kind: 'used', tokens: 4700 },
]
const EMPTY_TOKENS = FURNITURE.reduce((sum, { tokens }) => sum + tokens, 0)

export function readingOf(ctx: number, max = WINDOW_TOKENS): UsageReading {
  const auto = max - BUFFER_TOKENS
  const cats: ContextCategory[] = [
    ...FURNITURE,
    { name: 'Messages', kind: 'used', tokens: Math.max(ctx - EMPTY_TOKENS, 0) },
    { name: 'Free space', kind: 'free', tokens: Math.max(auto - ctx, 0) },
    { name: 'Autocompact buffer', kind: 'buffer', tokens: BUFFER_TOKENS },
  ]
  return { ctx, max, detail: { cats, auto } }
}

/** The reading after a turn; none after the turn that compacted. */
export function readContext(agent: AgentRow): UsageReading | undefined {
  if (agent.compacting) return undefined
  const { ctx = EMPTY_TOKENS, max = WINDOW_TOKENS } = agent.usage ?? {}
  const reading = { ctx: Math.min(ctx + TOKENS_PER_TURN, max - BUFFER_TOKENS), max }
  agent.usage = readingOf(reading.ctx, max)
  return reading
}

export async function compactConversation({ account, agent, pause, note }: Turn): Promise<void> {
  if (!agent) return
  agent.compacting = 1
  announceDashboard(account)
  await pause(COMPACT_MS)
  if (agent.usage?.mark) {
    note({ kind: 'compact_fail', text: 'There was nothing to compact' })
    return
  }
  agent.usage = { mark: 'compact' }
  note({ kind: 'compact', text: 'Conversation compacted' })
}
