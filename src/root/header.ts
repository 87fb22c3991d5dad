/** Who the open thread is: its title, face and settings in the chat header. */

import { renderHead } from '@/app/head-status'
import { activeBrain } from '@/app/thread'
import { t } from '@/i18n'
import { syncChatHeadEdit } from '@/ui/chat-head-edit'
import { byId, setAttr, setText } from '@/ui/dom'
import { syncHeadAvatar } from '@/ui/head-avatar'
import { agentKindLabel } from '@/util/agent-kind'
import { dotted } from '@/util/agent-label'
import { agentRowOf, akindOf, brainNameOf, threadTitle } from '@/util/brain-name'
import { tierKey, tierOfEmpStrict } from '@/util/perm-tier'
import { sameItems } from '@/util/signature'
import { onWipe } from '@/util/wipe'
import { modelOf } from './roster'

/** What the header was last drawn from. */
let drawnInputs: unknown[] = []

/** Every dashboard asks for it, and hardly any changes what it shows. */
export function updateBrainName(): void {
  renderHead()
  const inputs = headerInputs()
  if (sameItems(inputs, drawnInputs)) return
  const title = threadTitle(activeBrain)
  setAttr(document.body, 'data-assistant-name', title)
  // The page's own text only stands in until now: refilled with the language, it would replace an agent's title.
  setAttr(byId('brainname'), 'data-i18n', null)
  setText(byId('brainname'), title)
  syncHeadAvatar(byId('avatar'), akindOf(activeBrain))
  syncChatHeadEdit()
  updateBrainModel()
  drawnInputs = inputs
}

/** The badge beside the name, and for an agent the line that says how it is set. Neither guesses. */
export function updateBrainModel(): void {
  drawnInputs = []
  const model = modelOf(activeBrain)
  const agent = agentRowOf(activeBrain)
  const tier = agent && tierOfEmpStrict(agent)
  const badge = byId('brainmodel')
  showText(badge, model || (agent?.agentKind ? agentKindLabel(agent.agentKind) : ''))
  badge.classList.toggle('bmodel-dim', !model)
  showText(byId('chat-head-config'), tier ? dotted(t(tierKey(tier)), model) : '')
}

/** One text stands for the language of them all. */
function headerInputs(): unknown[] {
  const { agentId, cwd, perm, permTier } = agentRowOf(activeBrain) ?? {}
  const thread = [activeBrain, brainNameOf(activeBrain), akindOf(activeBrain), modelOf(activeBrain)]
  return [t('master.name'), ...thread, agentId, cwd, perm, permTier]
}

function showText(el: HTMLElement, text: string): void {
  setText(el, text)
  el.toggleAttribute('hidden', !text)
}

onWipe('header', updateBrainName)
