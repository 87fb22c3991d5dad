/** The cloud proposes to stop everything; a card in its assistant's thread lists what that is, and only a tap decides. */

import { type MessageKey, t, type Vars } from '@/i18n'
import { serverNow } from '@/util/server-clock'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { STOP_ALL_STATUSES } from '@/wire/fields-stop-all'
import { FRAME } from '@/wire/frames'
import type { Down, StopAllTask } from '@/wire/types'
import { actions } from './agent-actions'
import { announce } from './announce'
import { h, setAttr, setText } from './dom'
import { leave, reside } from './log-patch'
import { hearOnceRead } from './unasked'
import './stop-keys.css'

type Message = [key: MessageKey, vars?: Vars]

interface Card {
  el: HTMLElement
  /** On the cloud's clock: a phone's own may be minutes off. */
  expiresAt: number
  state: 'open' | 'sending' | 'sent' | 'closed'
  message: Message
  timer?: number
  paint(): void
}

const LONGEST_TIMER_MS = 2 ** 31 - 1

const cards = new Map<string, Card>()
/** The first result holds, and one that comes before its proposal leaves nothing to ask. */
const answered = new Set<string>()

export function onStopAllConfirm({ confirmationId: id, tasks, expiresAt }: Down<'stop_all_confirm'>): void {
  if (!id || !tasks || expiresAt === undefined || cards.has(id) || answered.has(id)) return
  const card = createCard(id, tasks, expiresAt)
  cards.set(id, card)
  card.paint()
  reside(card.el, 'last', 'assistant')
  // The message line only says that a confirmation is wanted.
  if (card.el.isConnected)
    announce([card.el.ariaLabel, ...tasks.map(({ task, who }) => [task, who].filter(Boolean).join(', '))].join(' '))
  // The cloud's own time limit says that it was too late from the start.
  if (expiresAt <= serverNow()) set(card, 'closed', ['stopAll.expired'])
  else checkExpiry(card)
}

export function onStopAllResult(result: Down<'stop_all_result'>): void {
  const { confirmationId: id } = result
  const message = outcomeOf(result)
  if (!id || !message || answered.has(id)) return
  answered.add(id)
  const card = cards.get(id)
  if (card) set(card, 'closed', message)
}

/** On a new connection. A decision without a result may have been lost with its line; the first one to arrive holds. */
export function reopenStopAll(): void {
  for (const card of cards.values()) {
    if (card.state !== 'sent') continue
    set(card, 'open', ['stopAll.sendFailed'])
    hearOnceRead(card.el)
  }
}

export function renderStopAllCards(): void {
  for (const card of cards.values()) card.paint()
}

export function resetStopAllConfirm(): void {
  for (const card of cards.values()) {
    set(card, 'closed', card.message)
    leave(card.el)
  }
  cards.clear()
  answered.clear()
}
onWipe('stop keys of dispatched tasks', resetStopAllConfirm)

onThreadCleared((thread) => {
  if (thread !== 'assistant') return
  for (const { el, state } of cards.values()) if (state === 'closed') leave(el)
})

function createCard(id: string, tasks: StopAllTask[], expiresAt: number): Card {
  const title = h('h3', { class: 'stop-all-title' })
  const list = h('ul', { class: 'stop-all-tasks' }, ...tasks.map(taskRow))
  const message = h('p', { class: 'stop-all-message', role: 'status' })
  const cancel = h('button', { class: 'cfmbtn cfmok stop-all-cancel', onclick: () => void decide(id, card, false) })
  const confirm = h('button', { class: 'cfmbtn stop-all-confirm', onclick: () => void decide(id, card, true) })
  const keys = h('div', { class: 'stop-all-actions' }, cancel, confirm)
  hearOnceRead(keys)
  const el = h(
    'section',
    { class: 'stop-all-card', tabindex: -1, 'data-confirmation-id': id },
    title,
    list,
    message,
    keys,
  )
  const card: Card = { el, expiresAt, state: 'open', message: ['stopAll.prompt'], paint }
  return card

  function paint(): void {
    setText(title, t('stopAll.title', { n: tasks.length }))
    setAttr(el, 'aria-label', title.textContent)
    setText(message, t(...card.message))
    setText(cancel, t('stopAll.cancel'))
    setText(confirm, t('stopAll.confirm'))
    for (const key of [cancel, confirm]) key.disabled = card.state !== 'open'
    if (card.state === 'closed') for (const part of [title, keys]) part.remove()
  }
}

function taskRow({ task, who, parent }: StopAllTask): HTMLElement {
  const cells = [h('bdi', { class: 'stop-all-task' }, task), h('bdi', { class: 'stop-all-who' }, who)]
  return h('li', { class: parent ? 'stop-all-child' : null }, ...cells)
}

async function decide(confirmationId: string, card: Card, allow: boolean): Promise<void> {
  checkExpiry(card)
  if (card.state !== 'open' || actions.blockIfNotLoggedIn()) return
  set(card, 'sending', ['stopAll.sending'])
  const sent = await actions.send({ type: FRAME.STOP_ALL_DECISION, confirmationId, allow })
  if (isSending(card)) set(card, sent ? 'sent' : 'open', [sent ? 'stopAll.sent' : 'stopAll.sendFailed'])
}

/** A decision that has left may have been carried out, so its card never claims to have expired. */
function checkExpiry(card: Card): void {
  clearTimeout(card.timer)
  if (card.state === 'closed' || isSending(card)) return
  const leftMs = card.expiresAt - serverNow()
  // What became of it is for the cloud to say: another device may have decided while this one had no line.
  if (leftMs > 0) card.timer = window.setTimeout(() => checkExpiry(card), Math.min(leftMs, LONGEST_TIMER_MS))
  else set(card, 'closed', card.state === 'sent' ? card.message : ['stopAll.unavailable'])
}

function set(card: Card, state: Card['state'], message: Message): void {
  // What is over is a part of the past, and what is said next follows it.
  if (state === 'closed' && card.state !== state) reside(card.el, { at: serverNow() }, 'assistant')
  const hadFocus = card.el.contains(document.activeElement)
  Object.assign(card, { state, message })
  card.paint()
  // The key that was pressed is gone, and must not take the keyboard along.
  if (hadFocus) card.el.focus({ preventScroll: true })
  checkExpiry(card)
}

function isSending({ state }: Card): boolean {
  return state === 'sending'
}

function outcomeOf({ status, stopped, notStopped }: Down<'stop_all_result'>): Message | undefined {
  if (!status || !STOP_ALL_STATUSES.includes(status)) return undefined
  if (status !== 'confirmed') return [`stopAll.${status}`]
  if (!stopped || !notStopped) return undefined
  if (notStopped.length === 0) return ['stopAll.confirmed', { n: stopped.length }]
  return ['stopAll.partial', { stopped: stopped.length, notStopped: notStopped.length }]
}
