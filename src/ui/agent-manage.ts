/**
 * Changes to an agent on its computer. Each is said to be sent; that it is done, only the connector's result says.
 * The sheets that add, move and remove one are the rooms beside this file.
 */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { wsSendConfirmed } from '@/net/ws'
import type { RosterAgent, RosterComputer } from '@/util/agent-normalize'
import { agentThread } from '@/util/brain-id'
import { agentRowOf, dashReceived } from '@/util/brain-name'
import type { AgentStatus } from '@/util/busy-truth'
import { noteChangeSent, type PendingChanges, type PermPending, takeChange } from '@/util/perm-pending'
import { TIER_LEVELS, type Tier, tierKey, tierOfEmp, tierOfEmpStrict } from '@/util/perm-tier'
import { personTable } from '@/util/person-table'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId, Up } from '@/wire/types'
import { closeConfirm, setConfirmSheet } from './confirm'
import { h, setAttr, setText } from './dom'
import { toast } from './notify'
import { addSettingRow } from './setting-rows'
import { openSheet } from './sheet'
import { tellIfLost } from './tell-if-lost'

export interface AgentManageDeps {
  permPending: PermPending
  agentCtxOfBrain(thread: ThreadId): { computer: RosterComputer; agent: RosterAgent } | undefined
  statusOf(agentId: string): AgentStatus | undefined
  renameAgent(agentId: string, current: string): unknown
  /** Drops what this device has of a thread. */
  clearThread(thread: ThreadId): void
}

/** Each action with its own fields. */
type AgentChange<Frame = Up<'set_computer_agent'>> = Frame extends unknown ? Omit<Frame, 'type' | 'computerId'> : never

type ChangedAgent = Parameters<typeof takeChange>[1]

export let deps: AgentManageDeps

/** The threads that go when their agent's folder has gone. */
const wipesPending: PendingChanges<ThreadId> = personTable()
/** The agent to which the latest change was sent. None when a sign-in was asked for since. */
let latest: ChangedAgent | undefined
onWipe('roster', () => {
  latest = undefined
})

export function initAgentManage(record: AgentManageDeps): void {
  deps = record
  const label = h('span', { id: 'permlbl', class: 'lbl' })
  const key = h('button', { type: 'button', id: 'permbtn', 'aria-haspopup': 'dialog', onclick: pickForOpenThread })
  const row = h('div', { id: 'permgrp', class: 'grp' }, label, key)
  addSettingRow('permission', row, (name) => {
    const agent = agentRowOf(activeBrain)
    row.toggleAttribute('hidden', !agent)
    setText(label, name + t('perm.label_suffix'))
    setText(key, dashReceived() ? t(tierKey(tierOfEmp(agent))) : '…')
    setAttr(key, 'aria-disabled', dashReceived() ? null : 'true')
    setAttr(key, 'aria-describedby', label.id)
  })
}

/** False when it did not go out, which the user has then been told; also later, when a dead line took it. */
export async function sendComputerAgent(computer: RosterComputer, change: AgentChange): Promise<boolean> {
  const sent = await wsSendConfirmed({ type: FRAME.SET_COMPUTER_AGENT, computerId: computer.cloudId, ...change })
  if (!sent) return false
  const instanceId = 'instanceId' in change ? change.instanceId : undefined
  const to = { computerId: computer.cloudId, agentKind: change.agentKind, instanceId }
  latest = to
  void tellIfLost().then((lost) => lost && forgetChange(to))
  return true
}

export function noteSignInAsked(): void {
  latest = undefined
}

/** The cloud did not pass a request on. It says so at once, without a name: it means the latest. True for a change. */
export function forgetRefusedChange(): boolean {
  if (latest) forgetChange(latest)
  return latest !== undefined
}

/** No result will come for it, and the next one must not pass for it. */
function forgetChange(to: ChangedAgent): void {
  takeChange(deps.permPending, to)
  takeChange(wipesPending, to)
}

/** Without its instance, a request would reach the first agent of that kind. */
export function targetOf({ agentKind, instanceId }: RosterAgent) {
  return { agentKind, ...(instanceId && { instanceId }) }
}

export async function sendRemoval(computer: RosterComputer, agent: RosterAgent, action: 'remove' | 'remove_wipe') {
  const target = targetOf(agent)
  if (!(await sendComputerAgent(computer, { ...target, action }))) return
  const thread = agentThread(agent.agentId)
  if (action === 'remove_wipe') noteChangeSent(wipesPending, { computerId: computer.cloudId, ...target }, thread)
  toast(t('cagent.removing', { name: agent.name }))
}

/** A removal that failed leaves the conversation where it is. */
export function onWipeResult(result: Down<'set_computer_agent_result'>): void {
  const thread = takeChange(wipesPending, result)
  if (thread && result.ok) deps.clearThread(thread)
}

/** Only a tier that the computer really reported is ticked. */
export function startSetPerm(computer: RosterComputer, agent: RosterAgent): void {
  const reported = () => tierOfEmpStrict(agentRowOf(agentThread(agent.agentId)) ?? {})
  const title = t('perm.title', { name: agent.name })
  closeConfirm()
  const sheet = openSheet(
    { label: title, class: 'uicfm', panelClass: 'cfmsheet' },
    h('h2', { class: 'cdphead' }, title),
    h('div', { class: 'permopts' }, ...TIER_LEVELS.map((tier) => tierOption(tier, tier === reported(), choose))),
    h('button', { class: 'cfmbtn cfmcancel', onclick: () => sheet.close() }, t('common.cancel')),
  )
  setConfirmSheet(sheet)

  function choose(tier: Tier): void {
    sheet.close()
    if (tier !== reported()) void sendTier(computer, agent, tier)
  }
}

function pickForOpenThread(): void {
  const found = dashReceived() && deps.agentCtxOfBrain(activeBrain)
  if (found) startSetPerm(found.computer, found.agent)
}

function tierOption(tier: Tier, current: boolean, choose: (tier: Tier) => void): HTMLElement {
  const look = `cfmbtn permopt${current ? ' on' : ''}${tier === 'full' ? ' danger' : ''}`
  return h(
    'button',
    { class: look, 'aria-current': current && 'true', onclick: () => choose(tier) },
    h('span', { 'aria-hidden': 'true' }, current ? '● ' : '○ '),
    t(tierKey(tier)),
  )
}

async function sendTier(computer: RosterComputer, agent: RosterAgent, perm: Tier) {
  const { name } = agent
  const target = targetOf(agent)
  if (!(await sendComputerAgent(computer, { ...target, action: 'setperm', perm }))) return
  noteChangeSent(deps.permPending, { computerId: computer.cloudId, ...target }, { name, level: t(tierKey(perm)) })
  toast(t('perm.sending', { name }))
}
