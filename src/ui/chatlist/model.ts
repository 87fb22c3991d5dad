/** Everything that the home list shows, as plain data. */

import { getCurLang, t } from '@/i18n'
import { applyListKind, type FilterChip, filterOptions } from '@/util/agent-filter'
import { folderOf, hasDupNames, rowWhere } from '@/util/agent-label'
import type { RosterAgent, RosterComputer } from '@/util/agent-normalize'
import { agentThread } from '@/util/brain-id'
import { masterName } from '@/util/brain-name'
import { serverNow } from '@/util/server-clock'
import type { ThreadId } from '@/wire/types'
import { type AgentFacts, quotaOut, type RowState, rowState } from '../agent-row-state'
import { wasStopped } from '../stopped-agents'
import { isUnseen, unseenNoticeOnly } from '../unseen'

export interface ListFacts {
  computers: RosterComputer[]
  activeBrain: ThreadId
  /** Our own line to the cloud, and the words for it when it does not stand. */
  line: {
    state: 'connected' | 'connecting' | 'offline'
    text: string
    awaitsRoster?: boolean
    /** The agents are those of an earlier page. */
    recalled?: boolean
  }
  liveOf(agentId: string): AgentFacts['live']
  bgOf(agentId: string): AgentFacts['bg']
}

export interface ListChoices {
  kind: string
  folded: Readonly<Record<string, unknown>>
}

export interface RowModel {
  thread: ThreadId
  /** "" for the cloud assistant, and for an agent that came without one: neither can be renamed. */
  agentId: string
  name: string
  kind: string
  active: boolean
  /** The label of the dot for something unseen; "" without one. */
  fresh: string
  state: Omit<RowState, 'k'> & { k: RowState['k'] | ListFacts['line']['state'] }
  place: string
}

export interface GroupModel {
  computerId: string
  name: string
  online: boolean
  count: string
  folded: boolean
  rows: RowModel[]
}

export interface ListModel {
  chips: FilterChip[]
  kind: string
  master: RowModel | null
  /** Stands in for a row that the filter hides: the state of the line, or that nobody is left. */
  note: string
  groups: GroupModel[]
  /** Without a line, and until its first dashboard, the groups show what was last heard. */
  stale: boolean
}

/** Whether an agent works is forgotten with the line, and "Idle" would be made up. */
const UNKNOWN: RowState = { k: 'idle', text: '…', since: 0 }

/**
 * All that the model is made from, as plain values in a row. Most dashboards change none of them, and seeing that takes
 * a fraction of making the model.
 */
export function listInputs({ computers, activeBrain, line, liveOf, bgOf }: ListFacts, choices: ListChoices): unknown[] {
  const now = serverNow()
  // The texts of a language may come later than its choice.
  const inputs: unknown[] = [getCurLang(), t('master.sub'), choices.kind, activeBrain, freshMark('assistant')]
  inputs.push(line.state, line.text, line.awaitsRoster, line.recalled)
  for (const { computerId, name, online, agents } of computers) {
    inputs.push(computerId, name, online, choices.folded[computerId], agents.length)
    for (const { agentId, name, agentKind, online, cwd, loginTrouble, quota } of agents) {
      const live = liveOf(agentId)
      const bg = bgOf(agentId)
      inputs.push(agentId, name, agentKind, online, cwd, loginTrouble?.kind, quotaOut(quota, now) !== null)
      const thread = agentThread(agentId)
      inputs.push(live?.busy, live?.startedAt, bg?.n, bg?.since, freshMark(thread), wasStopped(thread))
    }
  }
  return inputs
}

export function listModel(facts: ListFacts, choices: ListChoices): ListModel {
  const chips = filterOptions(facts.computers, choices.kind)
  const kind = chips.length > 0 ? choices.kind : 'all'
  const { master, computers } = applyListKind(facts.computers, kind)
  const stale = facts.line.state !== 'connected' || facts.line.recalled === true
  const now = serverNow()
  const groups = computers.map(group)
  if (master) return { chips, kind, stale, groups, master: masterRow(), note: '' }
  const note = facts.line.text || (groups.length > 0 ? '' : t('list.filter.empty'))
  return { chips, kind, stale, groups, master: null, note }

  function masterRow(): RowModel {
    return {
      thread: 'assistant',
      agentId: '',
      name: masterName(),
      kind: 'assistant',
      active: facts.activeBrain === 'assistant',
      fresh: freshMark('assistant'),
      state: { k: facts.line.state, text: facts.line.text || t('master.sub'), since: 0 },
      place: '',
    }
  }

  function group(computer: RosterComputer): GroupModel {
    const { computerId, name, online, agents } = computer
    const folded = choices.folded[computerId] === true
    const namesRepeat = hasDupNames(agents)
    const placeOf = (agent: RosterAgent) => (namesRepeat ? rowWhere(name, agent) : folderOf(agent.cwd))
    return {
      computerId,
      name,
      online,
      folded,
      count: online ? t('list.count', { n: agents.length }) : t('status.offline'),
      rows: folded ? [] : agents.map((agent) => agentRow(agent, online && agent.online, placeOf(agent))),
    }
  }

  function agentRow(
    { agentId, name, agentKind, loginTrouble, quota }: RosterAgent,
    online: boolean,
    place: string,
  ): RowModel {
    const thread = agentThread(agentId)
    const fresh = freshMark(thread)
    const state = rowState(
      {
        online,
        loginTrouble,
        quota,
        unread: fresh !== '',
        stopped: wasStopped(thread),
        live: facts.liveOf(agentId),
        bg: facts.bgOf(agentId),
      },
      now,
    )
    return {
      thread,
      agentId,
      name,
      kind: agentKind,
      active: thread === facts.activeBrain,
      fresh,
      state: (stale || facts.line.awaitsRoster) && state.k === 'idle' ? UNKNOWN : state,
      // At the start it would jump as soon as the words before it are known.
      place: online && !facts.line.recalled ? place : '',
    }
  }
}

function freshMark(thread: ThreadId): string {
  if (!isUnseen(thread)) return ''
  return t(unseenNoticeOnly(thread) ? 'list.new_notice_aria' : 'list.new_aria')
}
