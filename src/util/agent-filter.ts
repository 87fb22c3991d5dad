/** The home list's filter: everything, the cloud assistant alone, or the agents of one engine. */

import { t } from '@/i18n'
import type { RosterComputer } from './agent-normalize'
import { masterName } from './brain-name'
import { ENGINES, engineByAlias, engineByKind } from './engines'

export interface FilterChip {
  /** "all", "master" or an engine's kind. */
  k: string
  label: string
}

/** What was stored, if it is still a choice. */
export function validKind(stored: string | null): string {
  return stored === 'master' ? stored : (engineByKind(stored ?? '')?.kind ?? 'all')
}

/** None while the cloud assistant is alone. The chosen engine keeps its chip without agents, so it can be switched off. */
export function filterOptions(computers: RosterComputer[], chosen: string): FilterChip[] {
  const kinds = new Set([chosen])
  for (const { agents } of computers) for (const { agentKind } of agents) kinds.add(filterKindOf(agentKind))
  const engines = ENGINES.filter(({ kind }) => kinds.has(kind))
  if (engines.length === 0) return []
  return [
    { k: 'all', label: t('list.filter.all') },
    { k: 'master', label: masterName() },
    ...engines.map(({ kind, displayName }) => ({ k: kind, label: displayName })),
  ]
}

export function applyListKind(
  computers: RosterComputer[],
  chosen: string,
): { master: boolean; computers: RosterComputer[] } {
  if (chosen === 'all') return { master: true, computers }
  const trimmed = computers.map((computer) => ({
    ...computer,
    agents: computer.agents.filter(({ agentKind }) => filterKindOf(agentKind) === chosen),
  }))
  return { master: chosen === 'master', computers: trimmed.filter(({ agents }) => agents.length > 0) }
}

function filterKindOf(agentKind: string): string {
  return engineByAlias(agentKind)?.kind ?? ''
}
