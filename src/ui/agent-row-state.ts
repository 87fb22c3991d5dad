/** What an agent's row says at this moment. A state holds no elapsed time, so it stays the same while the seconds move. */

import { t } from '@/i18n'
import { fmtElapsed } from '@/util/format'
import { asNumber, asText } from '@/util/read'
import type { EngineQuota } from '@/wire/types'

export interface RowState {
  k: 'off' | 'run' | 'stuck' | 'done' | 'quota' | 'idle'
  text: string
  /** On the cloud's clock: from when "working" is counted; 0 without a start. */
  since: number
}

export interface AgentFacts {
  online: boolean
  live?: { busy: boolean; startedAt: number }
  loginTrouble?: { kind: string }
  quota?: EngineQuota
  unread?: boolean
  /** The last time that it worked. */
  stopped?: boolean
  /** Its background tasks that are queued or running, and the earliest start among them. */
  bg?: { n: number; since?: number }
}

/** The first that holds decides. An agent that can run a turn is not stuck, whatever its login mark says. */
export function rowState(
  { online, live, loginTrouble, quota, unread, stopped, bg }: AgentFacts,
  now: number,
): RowState {
  if (!online) return state('off', t('list.offline_hint'))
  if (live?.busy) return state('run', t('orb.row.run'), live.startedAt)
  if (loginTrouble) return state('stuck', t('orb.row.stuck', { why: stuckWhy(loginTrouble.kind) }))
  if (bg?.n) return state('run', t('orb.row.run'), bg.since)
  if (unread && !stopped) return state('done', t('orb.row.done'))
  if (quotaOut(quota, now)) return state('quota', t('agent.status.quota_out'))
  return state('idle', t('orb.row.idle'))
}

export function runText(since: number, now: number): string {
  return t('orb.row.run_t', { t: fmtElapsed(now - since) })
}

/** The window that is used up, the longer one first, with its reset time (0 when unreadable). */
export function quotaOut(quota: EngineQuota | undefined, now: number): { win: 'week' | '5h'; at: number } | null {
  return quota ? (usedUp('week', quota.sevenDay, now) ?? usedUp('5h', quota.fiveHour, now)) : null
}

function usedUp(win: 'week' | '5h', figures: EngineQuota['fiveHour'], now: number) {
  if ((asNumber(figures?.util) ?? 0) < 100) return null
  const at = Date.parse(asText(figures?.resets)) || 0
  const resetSince = at > 0 && at <= now
  return resetSince ? null : { win, at }
}

function stuckWhy(kind: string): string {
  return t(`orb.panel.agent.login_${kind === 'never' || kind === 'expired' ? kind : 'unclear'}`)
}

function state(k: RowState['k'], text: string, since = 0): RowState {
  return { k, text, since: Math.max(since, 0) }
}
