/** Who the open thread is: its title, face and settings in the chat header. */

import { renderHead } from '@/app/head-status'
import { activeBrain } from '@/app/thread'
import { t } from '@/i18n'
import { syncChatHeadEdit } from '@/ui/chat-head-edit'
import { byId, setAttr, setText } from '@/ui/dom'
import { syncHeadAvatar } from '@/ui/head-avatar'
import { agentKindLabel } from '@/util/agent-kind'
import { dotted } from '@/util/agent-label'
import { agentRowOf, akindOf, threadTitle } from '@/util/brain-name'
import { tierKey, tierOfEmpStrict } from '@/util/perm-tier'
import { modelOf } from './roster'

export function updateBrainName(): void {
  const title = threadTitle(activeBrain)
  setAttr(document.body, 'data-assistant-name', title)
  setText(byId('brainname'), title)
  syncHeadAvatar(byId('avatar'), akindOf(activeBrain))
  syncChatHeadEdit()
  updateBrainModel()
  renderHead()
}

/** The badge beside the name, and for an agent the line that says how it is set. Neither guesses. */
export function updateBrainModel(): void {
  const model = modelOf(activeBrain)
  const agent = agentRowOf(activeBrain)
  const tier = agent && tierOfEmpStrict(agent)
  const badge = byId('brainmodel')
  showText(badge, model || (agent?.agentKind ? agentKindLabel(agent.agentKind) : ''))
  badge.classList.toggle('bmodel-dim', !model)
  showText(byId('chat-head-config'), tier ? dotted(t(tierKey(tier)), model) : '')
}

function showText(el: HTMLElement, text: string): void {
  setText(el, text)
  el.toggleAttribute('hidden', !text)
}
