/** What only the desktop app asks: its agent list, its chat timeline, and the card above an agent's log. */

import { asList, asNumber, asRecord, recordsIn } from '@/util/read'
import type { ChatItem } from '../humanize'
import { type ActivityRow, catByLabel, clip, ICON, laneOf, lastRun, numberOf, runsOf } from './rows'
import { elapsedText, LINE_MAX, launchedBy, NAME_MAX, type Sentence, sentence } from './sentences'
import { say } from './texts'

interface AgentState {
  busy?: boolean
  /** The cloud's label of the current step. */
  activity?: string
  startedAt?: number
}

const CARD_ICON = { run: '⏳', ok: '✅', fail: '⚠️', stop: '⏹' }

/** What a busy agent is doing now. The label is newer than the rows, so a known one of another category wins. */
export function ofAgent(agent: AgentState, rows: readonly ActivityRow[]) {
  if (!agent?.busy) return null
  const cat = catByLabel(agent.activity)
  const run = lastRun(rows)
  let now: Sentence
  if (run && (!cat || cat === run.cat)) now = sentence(run)
  else if (!agent.activity) return null
  else now = { ...sentence({ cat: cat || 'other', n: 1, rows: [] }), detail: clip(agent.activity, LINE_MAX) }
  const since = Math.max(0, numberOf(agent.startedAt))
  return { ...now, since, elapsedText: sinceText(since) }
}

/** Cuts adjacent action items anew by category, and words them in the past. */
export function regroup(items: readonly ChatItem[]): (ChatItem & Partial<Pick<Sentence, 'icon' | 'cat'>>)[] {
  const result: ReturnType<typeof regroup> = []
  const gathered: ChatItem[] = []
  function release(): void {
    const firstAt = numberOf(gathered[0]?.at)
    for (const run of runsOf(gathered.splice(0).flatMap(({ rows = [] }) => rows))) {
      const { text, icon, cat, n } = sentence(run, true)
      const { at, seq = 0, rows } = run
      result.push({ lane: 'action', voice: '', text, icon, cat, at: at || firstAt, seq, n, rows })
    }
  }
  for (const item of recordsIn(items)) {
    if (item.lane === 'action' && asList(item.rows).length > 0) gathered.push(item)
    else {
      release()
      result.push(item)
    }
  }
  release()
  return result
}

/** `busy` is null when nobody can tell. */
export function cardOf(busy: boolean | null, agent: AgentState, rows: readonly ActivityRow[]) {
  const card = (k: keyof typeof CARD_ICON, t: string) => {
    return { k, icon: CARD_ICON[k], head: say(t ? `ahz.card.${k}_t` : `ahz.card.${k}`, { t }) }
  }
  const since = numberOf(agent?.startedAt)
  if (busy === true) return { ...card('run', sinceText(since)), now: ofAgent({ ...agent, busy }, rows), since }
  const last = recordsIn(rows).findLast(laneOf)
  if (last?.kind !== 'done') return null
  return {
    ...card(last.cancelled ? 'stop' : last.ok ? 'ok' : 'fail', elapsedText(last.durationMs)),
    now: null,
    since: 0,
  }
}

/** The line for a step that launched a sub-agent or a workflow. */
export function helperLine(row: ActivityRow) {
  const task = launchedBy(row)
  if (!task) return null
  const { hid, kind, state } = task
  const x = clip(task.name, NAME_MAX)
  const text =
    kind === 'team'
      ? teamLaunchText(x, numberOf(task.lanesTotal), state === 'running' || state === 'queued')
      : say(x ? 'ahz.helper_one' : 'ahz.helper_none', { x })
  return { hid, kind, icon: ICON.helper, text }
}

/** Empty without a start, never a made-up "0s". */
export function sinceText(start: number, now?: number): string {
  return numberOf(start) > 0 ? elapsedText(Math.max(0, (numberOf(now) || serverNow()) - start)) : ''
}

/** The cloud's clock where the page offers one. */
export function serverNow(): number {
  const source = asRecord(asRecord(globalThis).OrbSource)
  const now = typeof source.serverNow === 'function' ? asNumber(source.serverNow()) : undefined
  return now && now > 0 ? now : Date.now()
}

function teamLaunchText(x: string, n: number, live: boolean): string {
  const lanes = n === 0 ? '' : live ? '_sofar' : '_n'
  return say(x ? `ahz.helper_team${lanes}` : `ahz.helper_team_noname${lanes}`, { x, n })
}
