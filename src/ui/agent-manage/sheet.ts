/** The small sheets about one agent. They share the slot of the confirmations. */

import './sheet.css'
import { agentKindIcon } from '@/util/agent-kind'
import { closeConfirm, setConfirmSheet } from '../confirm'
import { type Child, h } from '../dom'
import { icon } from '../icon'
import { openSheet } from '../sheet'

interface AgentSheet {
  title: string
  /** Its icon stands before the title. */
  agentKind?: string
  about?: Child
  choices: HTMLElement[]
  wayOut: string
}

export function openAgentSheet({ title, agentKind, about, choices, wayOut }: AgentSheet): void {
  closeConfirm()
  const sheet = openSheet(
    { label: title, class: 'uicfm agsheet', panelClass: 'cfmsheet' },
    h('h2', { class: 'cdphead' }, agentKind ? withKindIcon(agentKind, title) : title),
    about,
    h('div', { class: 'choices' }, ...choices),
    h('button', { class: 'cfmbtn cfmcancel', onclick: closeConfirm }, wayOut),
  )
  setConfirmSheet(sheet)
}

export function withKindIcon(agentKind: string, name: string): HTMLElement {
  return h('span', { class: 'agkind' }, icon(agentKindIcon(agentKind)), h('bdi', null, name))
}

/** The sheet is gone before `act` starts, so one sheet cannot send twice. */
export function closing(act: () => unknown): () => void {
  return () => {
    closeConfirm()
    act()
  }
}
