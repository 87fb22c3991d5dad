/** One more agent on a computer: first its engine, then its name and folder. No screen leads here at present. */

import { t } from '@/i18n'
import { detectedName, type RosterComputer } from '@/util/agent-normalize'
import { newReqId } from '@/util/misc'
import type { DetectedEngine, SuggestedDir } from '@/wire/types'
import { sendComputerAgent } from '../agent-manage'
import { closeConfirm } from '../confirm'
import { choiceKey, closeDirPicker, dirChoices, openDirSheet } from '../dir-picker'
import { h } from '../dom'
import { labelled, textField } from '../fields'
import { toast } from '../notify'
import { openAgentSheet, withKindIcon } from './sheet'

const NOTHING_TO_ADD_MS = 5000
const SIGNED_OUT_MS = 4500

/** Also kinds that already run there: a computer may have several agents of one. */
export function availableToAdd({ detected }: RosterComputer): DetectedEngine[] {
  return detected.filter(({ agentKind, installed }) => agentKind && installed !== false)
}

export function startAddAgentSheet(computer: RosterComputer): void {
  const choices = availableToAdd(computer).map((engine) => {
    const signedOut = engine.loggedIn === false
    return choiceKey(
      withKindIcon(engine.agentKind, detectedName(engine)),
      t(signedOut ? 'cagent.installed_off' : 'cagent.available'),
      () => (signedOut ? toast(t('cagent.login_first'), SIGNED_OUT_MS) : startAddAgent(computer, engine)),
    )
  })
  closeConfirm()
  if (choices.length === 0) toast(t('cagent.addsheet.empty'), NOTHING_TO_ADD_MS)
  else openAgentSheet({ title: t('cagent.addsheet.title'), choices, wayOut: t('common.cancel') })
}

/** A tap on a folder only selects it. A typed one goes before the list. */
export function startAddAgent(computer: RosterComputer, engine: DetectedEngine): void {
  const name = textField('cagent.add.name_ph', { value: detectedName(engine), dir: 'auto' })
  const typed = textField('cagent.add.adv_ph', { dir: 'ltr', oninput: followTyped })
  const offers = { inheritDirs: foldersInUse(computer), suggestedDirs: computer.suggestedDirs }
  const list = dirChoices(offers, (path, choice) => {
    typed.value = ''
    select(path, choice)
  })
  let cwd = ''

  followTyped()
  closeConfirm()
  openDirSheet(
    t('cagent.addsheet.title'),
    labelled('cagent.add.name_label', name),
    h('div', { class: 'labelled' }, h('span', null, t('cagent.add.dir_label')), list),
    labelled('cagent.add.adv_label', typed),
    h(
      'div',
      { class: 'cfmacts' },
      h('button', { class: 'cfmbtn cfmcancel', onclick: closeDirPicker }, t('common.cancel')),
      h('button', { class: 'cfmbtn cfmok', onclick: add }, t('cagent.add.confirm')),
    ),
  )

  function followTyped(): void {
    const path = typed.value.trim()
    select(path, path ? null : list.firstElementChild)
  }

  function select(path: string, ticked: Element | null): void {
    cwd = path
    for (const choice of list.querySelectorAll('button')) choice.setAttribute('aria-pressed', String(choice === ticked))
  }

  function add(): void {
    closeDirPicker()
    void addComputerAgent(computer, engine.agentKind, cwd, name.value.trim() || detectedName(engine))
  }
}

/** Without a folder the connector makes a workspace. By the request's id it knows a repeat, so one tap adds one agent. */
async function addComputerAgent(computer: RosterComputer, agentKind: string, cwd: string, name: string) {
  const request = { agentKind, cwd: cwd || undefined, name, reqId: newReqId() }
  if (await sendComputerAgent(computer, { action: 'add', ...request })) toast(t('cagent.adding', { name }))
}

/** Each once, under the name of the first agent in it. */
function foldersInUse({ agents }: RosterComputer): SuggestedDir[] {
  const folders = agents.map(({ name, cwd }) => ({ label: name, path: cwd.trim() }))
  return folders.filter(({ path }, at) => folders.findIndex((first) => first.path === path) === at)
}
