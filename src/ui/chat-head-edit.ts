/** The header's name row opens the thread's settings. In an agent's chat the title in it is the key that renames. */

import { t } from '@/i18n'
import { setAttr } from './dom'
import { beginInlineRename, type InlineEditor, type OnRename } from './inline-rename'
import { chatOpen } from './tabnav'

export interface ChatHeadEditDeps {
  titleEl: HTMLElement
  nameRowEl: HTMLElement
  settingsKey: HTMLElement
  openSettings(): void
  /** The agent of the open thread, while the roster has it. */
  getOpenAgent(): { agentId: string; name: string } | undefined
  onRename: OnRename
}

let deps: ChatHeadEditDeps
let edit: { agentId: string; editor: InlineEditor } | undefined

export function initChatHeadEdit(record: ChatHeadEditDeps): void {
  deps = record
  onPress(deps.titleEl, openEditor)
  onPress(deps.nameRowEl, openSettings)
  deps.settingsKey.onclick = openSettings
  new MutationObserver(syncChatHeadEdit).observe(document.body, { attributeFilter: ['data-screen'] })
}

/** Follows the open thread and the roster. An edit whose agent is no longer on screen ends unsaved. */
export function syncChatHeadEdit(): void {
  const agent = deps.getOpenAgent()
  if (edit && !isOnScreen(edit.agentId)) edit.editor.cancel()
  // Never a key within a key: beside an agent's title the keyboard has the settings key.
  markAsKey(deps.titleEl, agent ? t('rename.entry_aria', { name: deps.titleEl.textContent }) : null)
  markAsKey(deps.nameRowEl, agent ? null : `${deps.titleEl.textContent} · ${t('agentset.open_aria')}`)
}

function markAsKey(el: HTMLElement, label: string | null): void {
  setAttr(el, 'role', label && 'button')
  setAttr(el, 'tabindex', label && '0')
  setAttr(el, 'aria-label', label)
}

function onPress(el: HTMLElement, act: (event: Event) => void): void {
  el.onclick = act
  el.onkeydown = (event) => {
    if (event.target === el && (event.key === 'Enter' || event.key === ' ')) act(event)
  }
}

function openSettings(event: Event): void {
  event.preventDefault()
  if (!edit) deps.openSettings()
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
  return chatOpen() && deps.getOpenAgent()?.agentId === agentId
}
