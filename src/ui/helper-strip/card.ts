/** One background task in the sheet: its head, its Stop key, and what it unfolds into. */

import { getCurLang, t } from '@/i18n'
import type { HelperPhase, HelperTask } from '@/wire/types'
import { type Child, h } from '../dom'
import { icon } from '../icon'
import { arrow, clockEl, dot, dotted, foldKey, isUnfolded, said, stateText, unfolded } from './kit'
import { laneRows, remoteBody, remoteLane, remoteTitle } from './lanes'
import { isLive } from './ledger'
import { laneRawRows } from './raw-log'
import { askStop, canStop, stopStateOf } from './stops'

const KIND_ICON = { agent: 'user-round', team: 'users-round', cmd: 'square-terminal' } as const

/** All that the card shows but its clocks: while this stays the same, there is nothing to draw. */
export function cardSignature(task: HelperTask): string {
  const { hid, agentId, lanes = [] } = task
  const remote = remoteLane(task)
  const folds = [...unfolded].filter((id) => id.includes(hid))
  const logs = lanes.filter(
    (lane) => lane.aid && (remote ? isUnfolded('card', hid) : isUnfolded('lane', `${hid}:${lane.i}`)),
  )
  const outside = [getCurLang(), canStop(agentId), stopStateOf(task), remote && remoteTitle(task, remote)]
  return JSON.stringify([{ ...task, at: 0 }, folds, logs.map(laneRawRows), outside])
}

export function cardEl(task: HelperTask): HTMLElement {
  const { hid, kind, state } = task
  const remote = remoteLane(task)
  const { name, facts } = remote ? remoteTitle(task, remote) : ownTitle(task)
  const { cell, stopKey } = stateCell(task, name)
  const content = [
    icon(remote ? 'laptop' : KIND_ICON[kind]),
    h('bdi', { class: 'hs-nm' }, name || t('acw.hp.noname')),
    h('span', { class: 'hs-sub' }, ...dotted(...facts, clockEl(task, state))),
    cell,
  ]
  const unfolds =
    Boolean(remote) || (kind === 'team' ? Boolean(task.phases?.length) : kind === 'agent' && !isLive(state))
  const open = unfolds && isUnfolded('card', hid)
  const head = unfolds ? foldKey('hs-h', 'card', hid, ...content) : h('div', { class: 'hs-h' }, ...content)
  return h(
    'div',
    { class: `hs-card k-${kind} st-${state}${open ? ' open' : ''}`, 'data-hid': hid },
    h('div', { class: 'hs-hrow' }, head, stopKey),
    ...(open ? bodyOf(task) : []),
  )
}

function ownTitle({ name, kind, state, lanesTotal: n }: HelperTask) {
  const lanes = kind === 'team' && n && t(isLive(state) ? 'acw.hp.lanes_sofar' : 'acw.hp.lanes_n', { n })
  return { name, facts: [t(`acw.hp.kind_${kind}`), lanes] }
}

function stateCell(task: HelperTask, name: string | undefined): { cell: HTMLElement; stopKey?: HTMLElement } {
  const { state } = task
  const pill = (name: string, text: string, role?: string) => ({
    cell: h('span', { class: `hs-pill st-${name}`, role }, text),
  })
  if (!isLive(state) || !canStop(task.agentId)) return pill(state, stateText(state))
  const request = stopStateOf(task)
  if (request === 'failed') return pill('stopfail', t('acw.hp.stop_failed'), 'status')
  if (request) return pill('stopping', t('acw.hp.stopping'), 'status')
  const onclick = () => askStop(task)
  return {
    cell: Object.assign(dot(state), { role: 'img', ariaLabel: stateText(state) }),
    stopKey: h('button', { class: 'hs-stop', 'aria-description': name || null, onclick }, t('acw.hp.stop')),
  }
}

function bodyOf(task: HelperTask): Child[] {
  const remote = remoteLane(task)
  if (remote) return [remoteBody(remote)]
  if (task.kind === 'agent') return [said(task.report)]
  const { phases = [], lanes = [], lanesTotal = 0 } = task
  const n = lanesTotal - lanes.length
  return [
    ...phases.flatMap((phase) => phaseRow(task, phase)),
    n > 0 && h('p', { class: 'hs-more' }, t('acw.hp.more_lanes', { n })),
  ]
}

function phaseRow(task: HelperTask, phase: HelperPhase): Child[] {
  const { i, n, d } = phase
  const key = `${task.hid}:${i}`
  const title = phase.t || (task.agentId === 'assistant' ? t('acw.hp.lanes_n', { n }) : '—')
  const fill = h('i')
  fill.style.inlineSize = `${n && Math.round((100 * Math.min(d, n)) / n)}%`
  const cells = [h('bdi', null, title), h('span', null, `${d}/${n}`), h('span', { class: 'hs-bar' }, fill), arrow()]
  return [foldKey('hs-phase', 'phase', key, ...cells), isUnfolded('phase', key) && laneRows(task, phase)]
}
