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
import { onWipe } from '@/util/wipe'
import { modelOf } from './roster'

/** Every dashboard asks for it; each step touches the page only when it has something new to show. */
export function updateBrainName(): void {
  renderHead()
  const title = threadTitle(activeBrain)
  setAttr(document.body, 'data-assistant-name', title)
  // The page's own text only stands in until now: refilled with the language, it would replace an agent's title.
  setAttr(byId('brainname'), 'data-i18n', null)
  setText(byId('brainname'), title)
  syncHeadAvatar(byId('avatar'), akindOf(activeBrain))
  syncChatHeadEdit()
  updateBrainModel()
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

onWipe('header', updateBrainName)
