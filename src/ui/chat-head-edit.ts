/** In an agent's chat the title is the key that renames it. */

import { t } from '@/i18n'
import { setAttr } from './dom'
import { beginInlineRename, type InlineEditor, type OnRename } from './inline-rename'

export interface ChatHeadEditDeps {
  titleEl: HTMLElement
  nameRowEl: HTMLElement
  /** The agent of the open thread, while the roster has it. */
  getOpenAgent(): { agentId: string; name: string } | undefined
  onRename: OnRename
}

let deps: ChatHeadEditDeps
let edit: { agentId: string; editor: InlineEditor } | undefined

export function initChatHeadEdit(record: ChatHeadEditDeps): void {
  deps = record
  deps.titleEl.onclick = openEditor
  deps.titleEl.onkeydown = (event) => {
    if (event.key === 'Enter' || event.key === ' ') openEditor(event)
  }
  new MutationObserver(syncChatHeadEdit).observe(document.body, { attributeFilter: ['data-screen'] })
}

/** Follows the open thread and the roster. An edit whose agent is no longer on screen ends unsaved. */
export function syncChatHeadEdit(): void {
  const agent = deps.getOpenAgent()
  if (edit && !isOnScreen(edit.agentId)) edit.editor.cancel()
  setAttr(deps.titleEl, 'role', agent ? 'button' : null)
  setAttr(deps.titleEl, 'tabindex', agent ? '0' : null)
  setAttr(deps.titleEl, 'aria-label', agent ? t('rename.entry_aria', { name: agent.name }) : null)
}

function openEditor(event: Event): void {
  const agent = deps.getOpenAgent()
  if (!agent) return
  event.preventDefault()
  event.stopPropagation()
  if (edit) return
  const { titleEl: label, nameRowEl: host, onRename } = deps
  edit = { agentId: agent.agentId, editor: beginInlineRename({ ...agent, label, host, onRename, onFinish }) }
}

function onFinish(): void {
  edit = undefined
}

function isOnScreen(agentId: string): boolean {
  return document.body.dataset.screen === 'chat' && deps.getOpenAgent()?.agentId === agentId
}
