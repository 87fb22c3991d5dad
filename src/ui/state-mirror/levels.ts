/** The mirror's three views. A claim never stands without the note that nothing enforces it. */

import { t } from '@/i18n'
import { dotted } from '@/util/agent-label'
import { fmtTime } from '@/util/format'
import { readPair } from '@/util/readstate'
import { type Child, h } from '../dom'
import type { Mirror, Order, Step } from './records'
import { codeHealthLine, fmtAge, statusLook, stepDur, stepsText } from './words'

export interface Place {
  level: 'user' | 'order' | 'step'
  orderId: string
  stepIndex: number
}

const RESULT_MAX_CHARS = 600

export function levelHead({ level, stepIndex }: Place): HTMLElement {
  if (level === 'user') return h('div', { class: 'sm-head' }, h('h2', null, `📋 ${t('sm.title')}`))
  const back = { 'data-sm-act': level === 'step' ? 'back-order' : 'back-user', 'data-key': 'back' }
  return h(
    'div',
    { class: 'sm-head' },
    h('button', back, h('span', { class: 'flip', 'aria-hidden': 'true' }, '←'), ` ${t('sm.back')}`),
    level === 'step' && h('h2', null, t('sm.step_n', { n: stepIndex })),
  )
}

export function levelView({ level }: Place, mirror: Mirror, now: number): Child[] {
  if (level === 'user') return userView(mirror, now)
  return level === 'order' ? orderView(mirror, now) : stepView(mirror)
}

function userView({ unfinished = [], awaitingDelivery = [], recentSettled = [] }: Mirror, now: number): Child[] {
  const running = unfinished.map((order) => {
    const counts = readPair(order.totalSteps, order.unfinishedSteps)
    const done = counts ? Math.max(counts[0] - counts[1], 0) : undefined
    return orderRow(order, dotted(stepsText(done, order.totalSteps), fmtAge(order.createdAt, now)))
  })
  const awaiting = awaitingDelivery.map((order) =>
    orderRow({ ...order, status: 'done' }, dotted(t('sm.awaiting'), fmtAge(order.createdAt, now))),
  )
  const settled = recentSettled.map((order) => settledRow(order, now))
  const rows = [
    ...running,
    ...section(`✅ ${t('sm.awaiting')}`, awaiting),
    ...section(`🗂 ${t('sm.recent_done')}`, settled),
  ]
  return rows.length > 0 ? rows : [empty(t('sm.empty'))]
}

function orderView({ order, complete, participants = [], children = [], claimNote }: Mirror, now: number): Child[] {
  if (!order) return [empty(t('sm.order_gone'))]
  const undelivered = order.status === 'done' ? `🕓 ${t('sm.complete_no')}` : ''
  const chips = h('p', { class: 'sm-chips' }, ...participants.map((name) => h('bdi', null, name)))
  const subOrders = children.map((child) => orderRow(child, stepsText(child.doneSteps, child.stepCount)))
  return [
    titleLine(order.title || t('sm.untitled'), order.status),
    sub(dotted(complete ? `✅ ${t('sm.complete_yes')}` : undelivered, fmtAge(order.createdAt, now))),
    ...(order.steps ?? []).map((step) => stepRow(step, claimNote, now)),
    ...section(`👥 ${t('sm.participants')}`, participants.length > 0 ? [chips, claimLine(claimNote)] : []),
    ...section(`🌿 ${t('sm.children')}`, subOrders),
  ]
}

function stepView({ step, claimNote }: Mirror): Child[] {
  if (!step) return [empty(t('sm.step_gone'))]
  const { status, codeHealth, result, owner, leaseUntil, ownerIncarnation } = step
  const lease = leaseUntil ? `${t('sm.lease')} ${fmtTime(leaseUntil)}` : ''
  const claim = owner
    ? h('p', { class: 'sm-claim' }, `${t('sm.owner')} `, h('b', null, owner), sub(lease), claimLine(claimNote))
    : h('p', { class: 'sm-claim sm-noowner' }, t('sm.no_owner'))
  const words = result ? [h('p', { class: 'sm-result', dir: 'auto' }, result.slice(0, RESULT_MAX_CHARS))] : []
  return [
    h('p', null, pill(status)),
    healthLine(codeHealth),
    ...section(t('sm.result'), words),
    claim,
    ownerIncarnation ? sub(`${t('sm.incarnation')}: ${ownerIncarnation}`) : null,
  ]
}

/** An order of one step is that step: when it failed, the order never shows as done. */
function settledRow(order: Order, now: number): HTMLElement {
  const { steps, totalSteps = steps?.length, settledAt, createdAt } = order
  const only = steps?.length === 1 ? steps[0] : undefined
  const done = steps?.filter(({ status }) => status === 'done').length
  const line = dotted(stepsText(done, totalSteps), fmtAge(settledAt || createdAt, now))
  return orderRow({ ...order, status: only?.status || order.status }, line, healthLine(only?.codeHealth))
}

function orderRow({ orderId = '', title, status }: Order, line: string, more?: Child): HTMLElement {
  const opens = { class: 'sm-row', 'data-sm-act': 'order', 'data-sm-order': orderId, 'data-key': `order ${orderId}` }
  return h('button', opens, titleLine(title || t('sm.untitled'), status), sub(line), more)
}

function stepRow(step: Step, claimNote: string | undefined, now: number): HTMLElement {
  const { index, task = '', status, owner, codeHealth } = step
  const runner = step.computer || step.assignee
  return h(
    'button',
    { class: 'sm-row', 'data-sm-act': 'step', 'data-sm-step': index, 'data-key': `step ${index}` },
    titleLine(`#${index ?? '?'} ${task}`, status),
    sub(dotted(runner && `${t('sm.computer')}: ${runner}`, stepDur(step, now))),
    owner ? claimLine(claimNote, owner) : null,
    healthLine(codeHealth),
  )
}

function titleLine(title: string, status: string | undefined): HTMLElement {
  return h('span', { class: 'sm-title' }, h('bdi', null, title), pill(status))
}

function pill(status: string | undefined): HTMLElement {
  const { label, look } = statusLook(status)
  return h('span', { class: `sm-pill ${look}` }, label)
}

function healthLine(codeHealth: unknown): Child {
  const line = codeHealthLine(codeHealth)
  return line && h('small', { class: `sm-health ${line.look}` }, `🩺 ${line.text}`)
}

function claimLine(claimNote: string | undefined, owner?: string): HTMLElement {
  return h('small', { class: 'sm-claimnote', title: claimNote }, `⚠ ${dotted(owner, t('sm.claim_short'))}`)
}

function sub(text: string): Child {
  return text ? h('small', null, text) : null
}

function section(title: string, rows: HTMLElement[]): HTMLElement[] {
  return rows.length > 0 ? [h('h3', null, title), ...rows] : []
}

function empty(text: string): HTMLElement {
  return h('p', { class: 'sm-msg sm-empty' }, text)
}
