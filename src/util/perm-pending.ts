/** Changes to agents that were sent and not yet answered. Two computers may run an agent of one kind and instance. */

import { t } from '@/i18n'
import type { Down } from '@/wire/types'
import { type Table, table } from './table'

/** The agent's name and the tier's label, as they were shown when the change was sent. */
export interface PermChange {
  name: string
  level: string
}

/** Computer id → agent kind, "#" and instance id → the change. */
export type PendingChanges<Change> = Table<Table<Change>>
export type PermPending = PendingChanges<PermChange>

type Result = Down<'set_computer_agent_result'>
type Target = Pick<Result, 'computerId' | 'agentKind' | 'instanceId'>

/** A second change to one agent replaces the first. */
export function noteChangeSent<Change>(
  pending: PendingChanges<Change>,
  to: Target & { computerId: string },
  change: Change,
): void {
  const ofComputer = pending[to.computerId] ?? table()
  ofComputer[keyOf(to.agentKind, to.instanceId)] = change
  pending[to.computerId] = ofComputer
}

/**
 * Takes out the change that a result answers; one that was sent without an instance answers to any of its kind.
 * An older cloud names no computer. When several could be meant then, none is named rather than the wrong one.
 */
export function takeChange<Change>(pending: PendingChanges<Change>, result: Target): Change | undefined {
  const exact = keyOf(result.agentKind, result.instanceId)
  const ofKind = keyOf(result.agentKind)
  const meant: Change[] = []
  for (const [computerId, changes] of Object.entries(pending)) {
    if (result.computerId && result.computerId !== computerId) continue
    const change = changes[exact] ?? changes[ofKind]
    if (change) meant.push(change)
    delete changes[exact]
    delete changes[ofKind]
  }
  return meant.length === 1 ? meant[0] : undefined
}

/** The words for a change that succeeded. */
export function permResultText(result: Pick<Result, 'note' | 'permDeferred'>, change?: PermChange): string {
  const deferred = result.permDeferred === true
  if (change) return t(deferred ? 'perm.changed_deferred' : 'perm.changed', { ...change })
  return deferred ? t('perm.done_deferred') : result.note || t('perm.done')
}

function keyOf(agentKind = '', instanceId = ''): string {
  return `${agentKind}#${instanceId}`
}
