/**
 * Letters between agents, as cards near the top of any screen. A card says only what frames have said: "Delivered",
 * then the recipient's own words. The feed keeps it all when the card has gone.
 */

import { t } from '@/i18n'
import { isAgentNotifyEnabled } from '@/net/agent-notify-prefs'
import { plainName } from '@/util/agent-label'
import { feedTime } from '@/util/sheet-times'
import { table } from '@/util/table'
import { onWipe } from '@/util/wipe'
import type { Down } from '@/wire/types'
import { announce } from './announce'
import { h } from './dom'
import { addNotif } from './feed'
import { icon } from './icon'
import { focusScreen } from './screen-focus'
import './agentmsg.css'

interface MailEnvelope {
  /** Sender and recipient; empty while only an acknowledgement has come. */
  names: string[]
  body: string
  at: number
  acks: { badge: string; from: string; text: string }[]
  card?: HTMLElement
  timer?: number
}

const MAX_KEEP = 60
const MAX_CARDS = 3
const MAX_ACKS = 6
const HIDE_MS = 30_000
const ACK_BADGE = table({ read: '👀', processed: '✅' })
const GREETING_BADGE = '💬'

const envelopes = new Map<string, MailEnvelope>()
const stack = h('div', { id: 'agentmsgstack' })

export function onAgentMessage({ messageId, from, to, subject, preview, at, agentId }: Down<'agent_message'>): void {
  if (!messageId || !from || !to) return
  const letter = { names: [from, to], body: [subject, preview].filter(Boolean).join(' · '), at: cleanAt(at) }
  const envelope = Object.assign(envelopeOf(messageId, letter.at), letter)
  if (isAgentNotifyEnabled(agentId)) renderCard(messageId, envelope, `${from} → ${to}: ${letter.body}`)
  addNotif({ state: 'msg', title: `${from} → ${to}`, text: letter.body, ts: letter.at })
}

export function onAgentAck({ messageId, from, text, ackKind, at, agentId }: Down<'agent_ack'>): void {
  if (!messageId || !from || !text) return
  const envelope = envelopeOf(messageId, cleanAt(at))
  const badge = ACK_BADGE[ackKind ?? ''] ?? GREETING_BADGE
  envelope.acks = [...envelope.acks, { badge, from, text }].slice(-MAX_ACKS)
  if (isAgentNotifyEnabled(agentId)) renderCard(messageId, envelope, `${from}: ${text}`)
  addNotif({ state: 'msg', title: `${badge} ${from}`, text, ts: cleanAt(at) })
}

export function resetAgentMessages(): void {
  envelopes.forEach(dropCard)
  envelopes.clear()
}
onWipe('agent mail', resetAgentMessages)

function envelopeOf(messageId: string, at: number): MailEnvelope {
  const envelope = envelopes.get(messageId) ?? { names: [], body: '', at, acks: [] }
  envelopes.set(messageId, envelope)
  for (const [id, oldest] of [...envelopes].slice(0, -MAX_KEEP)) {
    dropCard(oldest)
    envelopes.delete(id)
  }
  return envelope
}

/** `news` is what a screen reader says: the card as a whole would be read in pieces, and again with every change. */
function renderCard(messageId: string, envelope: MailEnvelope, news: string): void {
  announce(news)
  const { names, body, at, acks } = envelope
  const card = envelope.card ?? newCard(messageId, envelope)
  const who = h(
    'span',
    { class: 'amsg-who', dir: 'ltr' },
    sign('📨'),
    ...names.flatMap((name, nth) => [nth > 0 && ' → ', h('bdi', null, name)]),
  )
  const lines = acks.map(({ badge, from, text }) =>
    h('p', { class: 'amsg-ack', dir: 'auto' }, sign(badge), h('b', null, plainName(from)), ` ${text}`),
  )
  card.firstElementChild?.replaceChildren(
    h('div', { class: 'amsg-top' }, who, h('span', { class: 'amsg-time' }, feedTime(at))),
    ...(body ? [h('p', { class: 'amsg-body', dir: 'auto' }, body)] : []),
    ...(lines.length > 0 ? lines : [h('p', { class: 'amsg-ack' }, t('agentmsg.delivered'))]),
  )
  clearTimeout(envelope.timer)
  envelope.timer = window.setTimeout(() => dropCard(envelope), HIDE_MS)
}

/** The close key is made once, so that news about the letter takes no tap away from it. */
function newCard(messageId: string, envelope: MailEnvelope): HTMLElement {
  const closeKey = h(
    'button',
    { class: 'iconbtn amsg-x', 'aria-label': t('common.close'), onclick: () => dropCard(envelope) },
    icon('x'),
  )
  const card = h(
    'div',
    { class: 'amsg-card', role: 'status', 'aria-live': 'off', 'data-mid': messageId },
    h('div'),
    closeKey,
  )
  envelope.card = card
  stack.prepend(card)
  if (!stack.isConnected) document.body.append(stack)
  const pushedOut = stack.children[MAX_CARDS]
  for (const other of envelopes.values()) if (pushedOut && other.card === pushedOut) dropCard(other)
  return card
}

function dropCard(envelope: MailEnvelope): void {
  clearTimeout(envelope.timer)
  const hadFocus = envelope.card?.contains(document.activeElement)
  envelope.card?.remove()
  envelope.card = undefined
  if (!stack.firstChild) stack.remove()
  if (hadFocus) focusScreen()
}

/** The style sheet draws a line icon in its place. */
function sign(emoji: string): HTMLElement {
  return h('span', { class: 'amsg-sign', 'data-sign': emoji }, `${emoji} `)
}

function cleanAt(at = 0): number {
  return at > 0 ? Math.round(at) : Date.now()
}
