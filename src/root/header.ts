/** Who the open thread is: its title, face and settings in the chat header. */

import { renderHead } from '@/app/head-status'
import { activeBrain } from '@/app/thread'
import { t } from '@/i18n'
import { syncChatHeadEdit } from '@/ui/chat-head-edit'
import { showHint } from '@/ui/composer'
import { byId, setAttr, setText } from '@/ui/dom'
import { syncHeadAvatar } from '@/ui/head-avatar'
import { chatHidden } from '@/ui/tabnav'
import { agentKindLabel } from '@/util/agent-kind'
import { dotted } from '@/util/agent-label'
import { agentRowOf, akindOf, dashReceived, threadTitle } from '@/util/brain-name'
import { tierKey, tierOfEmpStrict } from '@/util/perm-tier'
import { onWipe } from '@/util/wipe'
import { steer } from './blocks'
import { notePlace } from './open-thread'
import { modelOf } from './roster'

/** Every dashboard asks for it; each step touches the page only when it has something new to show. */
export function updateBrainName(): void {
  renderHead()
  const title = threadTitle(activeBrain)
  setAttr(document.body, 'data-assistant-name', title)
  // The page's own text only stands in until now: refilled with the language, it would replace an agent's title.
  setAttr(byId('brainname'), 'data-i18n', null)
  setText(byId('brainname'), title)
  setAttr(byId('log'), 'aria-label', title)
  syncHeadAvatar(byId('avatar'), akindOf(activeBrain))
  syncChatHeadEdit()
  updateBrainModel()
  updateHint()
}

/** In a chat the header says whom the text field writes to. On the list nothing else does. */
export function updateHint(): void {
  const title = threadTitle(activeBrain)
  // In Arabic a Latin agent and its folder would run together, and the agent be the first to be cut off.
  const name = document.dir === 'rtl' ? title.replace(' · ', '\u200f · ') : title
  const hint = t('compose.ph_to', { name })
  if (chatHidden()) showHint(hint, name)
  else showHint(t('compose.ph'))
  notePlace(hint)
}

/** The badge beside the name, and for an agent the line that says how it is set. Neither guesses. */
export function updateBrainModel(): void {
  const { model, depth } = steer.now?.settingsInWords() ?? {
    model: dashReceived() ? modelOf(activeBrain) : '',
    depth: '',
  }
  const agent = agentRowOf(activeBrain)
  const tier = agent && tierOfEmpStrict(agent)
  const badge = byId('brainmodel')
  const engine = model || (agent?.agentKind ? agentKindLabel(agent.agentKind) : '')
  setText(badge, engine)
  badge.toggleAttribute('hidden', !engine)
  badge.classList.toggle('bmodel-dim', !model)
  // In Arabic the model and the depth would run together as one Latin phrase, and the model be the first to be cut off.
  const named = engine && document.dir === 'rtl' ? `${engine}\u200f` : engine
  setText(byId('chat-head-summary'), agent ? dotted(tier ? t(tierKey(tier)) : '', named, depth) : '')
  byId('chat-head-config').toggleAttribute('hidden', !agent)
}

onWipe('header', updateBrainName)
