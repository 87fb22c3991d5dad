/** The sheet that lists the account's computers, and removes one from the account. */

import { getCurLang, t } from '@/i18n'
import { agentKindLabel } from '@/util/agent-kind'
import type { RosterComputer } from '@/util/agent-normalize'
import { mayFail } from '@/util/attempt'
import { watchIdentity } from '@/util/identity'
import { createSignature } from '@/util/signature'
import { arrange, createPool, type View } from '../chatlist/keep'
import type { ListFacts } from '../chatlist/model'
import { uiConfirm } from '../confirm'
import { type Child, h, setText } from '../dom'
import { toast } from '../notify'
import { openSheet, type Sheet, sheetHead } from '../sheet'
import './sheet.css'

export interface ComputersSheetDeps {
  /** None while nobody is signed in. */
  getComputers(): RosterComputer[]
  getLine(): ListFacts['line']
  revokeComputer(cloudId: string): Promise<{ ok: boolean }>
}

const OS_PERM_KEYS = ['mic', 'screen', 'accessibility'] as const
const REMOVING_TOAST_MS = 4000
const REMOVED_TOAST_MS = 3500
const FAILED_TOAST_MS = 6000

let deps: ComputersSheetDeps
let open: { sheet: Sheet; paint(): void } | undefined
/** Removed since the sheet opened. They go at once, though a dashboard may still carry them. */
const revoked = new Set<string>()

export function openComputersSheet(record: ComputersSheetDeps): void {
  deps = record
  closeComputersSheet()
  revoked.clear()
  const title = t('mycomp.title')
  const list = h('div', { class: 'mycomp-list' })
  const empty = h('p', { class: 'mycomp-empty' }, t('mycomp.empty'))
  const rows = createPool(computerView)
  const sheet = openSheet({ label: title, id: 'mycomp', onClose }, sheetHead(title, closeComputersSheet), list)
  open = { sheet, paint }
  paint()

  function paint(): void {
    const computers = deps.getComputers().filter(({ cloudId }) => !revoked.has(cloudId))
    const hadFocus = list.contains(document.activeElement)
    arrange(
      list,
      computers.length > 0 ? computers.map((computer) => rows.take(computer.computerId, computer)) : [empty],
    )
    rows.sweep()
    if (hadFocus && !list.contains(document.activeElement)) sheet.panel.focus({ preventScroll: true })
  }
}

export function renderMyComputersList(): void {
  open?.paint()
}

export function closeComputersSheet(): void {
  open?.sheet.close()
}

function onClose(): void {
  open = undefined
}

function computerView(first: RosterComputer): View<RosterComputer> {
  let computer = first
  const signature = createSignature()
  const facts = h('div', { class: 'mycomp-facts' })
  const remove = h('button', { class: 'mycomp-remove', onclick: () => askRemove(computer) })
  return {
    el: h('div', { class: 'mycomp-row' }, facts, remove),
    show(next) {
      computer = next
      const { name, online, osPerms } = next
      const engines = enginesOn(next)
      // Without our own line nobody knows how theirs are.
      const { state: ownLine, recalled } = deps.getLine()
      const known = ownLine === 'connected' && !recalled
      if (!signature.changed([name, online, known, osPerms, engines, getCurLang()])) return
      const words = known ? t(online ? 'status.online' : 'status.offline') : '…'
      const state = h('span', { class: known && online && 'on' }, words)
      facts.replaceChildren(
        h('h3', null, h('bdi', null, name)),
        dottedLine([state, engines]),
        dottedLine(permCells(next)),
      )
      setText(remove, t('mycomp.remove'))
      remove.setAttribute('aria-label', `${t('mycomp.remove')} ${name}`)
    },
  }
}

function enginesOn({ agents }: RosterComputer): string {
  const labels = new Set(agents.map(({ agentKind }) => agentKindLabel(agentKind)))
  return [...labels].join(/^(zh|ko|ja)/.test(getCurLang()) ? '、' : ', ')
}

/** A permission that the Mac could not read is left out. */
function permCells({ osPerms }: RosterComputer): Child[] {
  return OS_PERM_KEYS.map((key) => {
    const value = osPerms?.[key]
    if (value !== 'on' && value !== 'off') return null
    return h('span', null, `${t(`mycomp.perm.${key}`)} `, h('b', { class: value }, t(`mycomp.perm.${value}`)))
  })
}

function dottedLine(cells: Child[]): HTMLElement {
  return h('p', null, ...cells.filter(Boolean).flatMap((cell, at) => [at > 0 && ' · ', cell]))
}

function askRemove(computer: RosterComputer): void {
  uiConfirm({
    title: t('mycomp.confirm.title', { name: computer.name }),
    body: t('mycomp.confirm.body'),
    okLabel: t('mycomp.confirm.ok'),
    danger: true,
    onOk: () => void doRemove(computer),
  })
}

/** An id that we made up is never sent: an "ok" for it would remove nothing. */
async function doRemove({ cloudId, name }: RosterComputer): Promise<void> {
  if (!cloudId) return toast(t('mycomp.remove_fail'), FAILED_TOAST_MS)
  const samePerson = watchIdentity()
  toast(t('mycomp.removing', { name }), REMOVING_TOAST_MS)
  const answer = await mayFail('my-computers', () => deps.revokeComputer(cloudId))
  if (!samePerson()) return
  if (!answer?.ok) return toast(t('mycomp.remove_fail'), FAILED_TOAST_MS)
  revoked.add(cloudId)
  toast(t('mycomp.removed', { name }), REMOVED_TOAST_MS)
  renderMyComputersList()
}
