/** One agent's details, and what can be done to it: renaming, moving, removing. No screen leads here at present. */

import { t } from '@/i18n'
import { agentKindLabel } from '@/util/agent-kind'
import type { RosterAgent, RosterComputer } from '@/util/agent-normalize'
import { tierKey, tierOfEmp } from '@/util/perm-tier'
import { deps, sendComputerAgent, sendRemoval, startSetPerm, targetOf } from '../agent-manage'
import { uiConfirm } from '../confirm'
import { choiceKey, openDirPicker, pathEl } from '../dir-picker'
import { type Child, h } from '../dom'
import { toast } from '../notify'
import { closing, openAgentSheet } from './sheet'

export function openAgentAdvanced(computer: RosterComputer, agent: RosterAgent): void {
  const { agentId, agentKind, name, cwd } = agent
  const tier = t(tierKey(tierOfEmp(agent)))
  const fact = (term: string, value: Child) => h('div', null, h('dt', null, term), h('dd', null, value))
  const rename = closing(() => deps.renameAgent(agentId, name))
  openAgentSheet({
    title: name,
    agentKind,
    about: h(
      'dl',
      { class: 'agfacts' },
      fact(t('agentadv.kind'), agentKindLabel(agentKind)),
      fact(t('agentadv.state'), stateOf(agent)),
      fact(`🔒 ${t('perm.btn')}`, tier),
      cwd ? fact(`📁 ${t('agentadv.cwd')}`, pathEl(cwd)) : null,
    ),
    choices: [
      choiceKey(t('agentadv.rename'), null, rename),
      choiceKey(t('agentadv.perm'), tier, () => startSetPerm(computer, agent)),
      choiceKey(t('agentadv.remove'), null, () => removeComputerAgent(computer, agent), 'danger'),
    ],
    wayOut: t('common.close'),
  })
}

/** Its connection only, or its folder too. The second asks once more. */
export function removeComputerAgent(computer: RosterComputer, agent: RosterAgent): void {
  const { name, cwd } = agent
  const remove = closing(() => sendRemoval(computer, agent, 'remove'))
  const askAgain = () =>
    uiConfirm({
      title: t('cagent.wipe.confirm.title', { name }),
      body: t('cagent.wipe.confirm.body') + (cwd && `\n${leftToRight(cwd)}`),
      okLabel: t('cagent.wipe.confirm.ok'),
      danger: true,
      onOk: () => void sendRemoval(computer, agent, 'remove_wipe'),
    })
  openAgentSheet({
    title: t('cagent.remove.title', { name }),
    about: cwd ? h('p', { class: 'cfmbody' }, t('cagent.remove.dir', { dir: leftToRight(cwd) })) : null,
    choices: [
      choiceKey(t('cagent.remove.record'), t('cagent.remove.record.desc'), remove),
      choiceKey(t('cagent.remove.wipe'), t('cagent.remove.wipe.desc'), askAgain, 'danger'),
    ],
    wayOut: t('common.cancel'),
  })
}

export function startSetCwd(computer: RosterComputer, agent: RosterAgent): void {
  openDirPicker({
    title: t('cagent.setcwd.title'),
    suggestedDirs: computer.suggestedDirs,
    allowNew: false,
    curCwd: agent.cwd,
    goLabel: t('cagent.setcwd.go'),
    onPick: (cwd) => void move(cwd),
  })

  async function move(cwd: string): Promise<void> {
    const sent = await sendComputerAgent(computer, { ...targetOf(agent), action: 'setcwd', cwd })
    if (sent) toast(t('cagent.setcwd.ing', { name: agent.name }))
  }
}

function stateOf({ agentId, online }: RosterAgent): HTMLElement {
  const status = deps.statusOf(agentId)
  if (!online) return h('span', { class: 'offline' }, t('status.offline'))
  if (!status?.busy) return h('span', { class: 'online' }, t('status.online'))
  return h('span', { class: 'busy' }, t('bench.busy'), status.activity ? ` · ${status.activity}` : null)
}

/** Keeps a path in its order inside an Arabic sentence. */
function leftToRight(path: string): string {
  return `\u2066${path}\u2069`
}
