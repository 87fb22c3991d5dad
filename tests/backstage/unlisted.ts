/** Opens the sheets and pages that no screen leads to. */

import { memberFormEl } from '@/app/member-settings'
import { agentCtxOfBrain } from '@/root/open-agent'
import { getComputers } from '@/root/roster'
import { startAddAgentSheet } from '@/ui/agent-manage/add'
import { openAgentAdvanced, startSetCwd } from '@/ui/agent-manage/panel'
import { h } from '@/ui/dom'
import { openSheet } from '@/ui/sheet'
import { initStateMirror, stateMirrorOpen } from '@/ui/state-mirror'

export { pickThreadLocal } from '@/app/thread'
export { openEnginesPage } from '@/ui/my-computers'
export { stateMirrorPaint } from '@/ui/state-mirror'

export function addAgent(computerId: string): void {
  // Looks only among the computers in the roster at this moment. An unknown id opens nothing and
  // raises no error, so a journey must wait until the computer is there.
  const computer = getComputers().find(({ cloudId }) => cloudId === computerId)
  if (computer) startAddAgentSheet(computer)
}

export function agentPanel(thread: string): void {
  // The sheet needs both the agent and its computer, so the thread is resolved to the pair first.
  // A thread without one is silently ignored.
  const found = agentCtxOfBrain(thread)
  if (found) openAgentAdvanced(found.computer, found.agent)
}

export function moveAgent(thread: string): void {
  const found = agentCtxOfBrain(thread)
  if (found) startSetCwd(found.computer, found.agent)
}

export function memberForm(): void {
  openSheet({ label: 'Members' }, memberFormEl())
}

export function mirror(): void {
  const mountEl = h('div', { id: 'mirror' })
  // The empty element goes into the sheet first, then the mirror is told to use it, and only then
  // is it opened.
  openSheet({ label: 'Work orders' }, mountEl)
  initStateMirror({ mountEl })
  stateMirrorOpen()
}
