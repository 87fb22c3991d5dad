/** The bar at the top edge in which agents' questions are answered: one at a time, the oldest first, only by a tap. */

import { lookUp, t } from '@/i18n'
import { connAccepted } from '@/net/conn-epoch'
import { onWipe } from '@/util/wipe'
import { type AskKind, losesLines, ViewAskHuman as rules } from '@/viewcore/askhuman'
import { askSyncIsComplete } from '@/wire/fields-ask'
import type { Down } from '@/wire/types'
import { actions } from './agent-actions'
import { standAboveDialogs } from './dialog'
import { closestTo, h, setText } from './dom'
import { toast } from './notify'
import { focusScreen } from './screen-focus'
import { tellIfLost } from './tell-if-lost'
import { hearOnceRead } from './unasked'
import './askhuman.css'

interface Question {
  reqId: string
  question: string
  kind: AskKind
  /** Counted from its arrival here, so never sooner than the cloud gives up. */
  staleAfter: number
}

export const ASK_CLIENT_TTL_MS = 120_000
const NOTICE_MS = 6000

/** Read out once and whole, as every alert is: what is asked, and what the answers mean. */
const labels = { 'aria-labelledby': 'ah-tag', 'aria-describedby': 'ah-body ah-risk' }
const bar = h('div', {
  id: 'askhuman',
  class: 'askhuman',
  role: 'alertdialog',
  ...labels,
  tabindex: -1,
  hidden: true,
  onfocusin,
  // Whoever answers in between goes on typing where they were, and a menu stays open.
  onmousedown: (press) => closestTo(press, 'button') && press.preventDefault(),
  onpointerdown: (press) => press.stopPropagation(),
})
const more = h('span', { class: 'ah-more' })

let queue: Question[] = []
let shown: Question | undefined
let sending: Question | undefined
/** Where the keyboard was before it came to the bar. */
let cameFrom: HTMLElement | undefined

export function initAskHuman(): void {
  document.body.append(bar)
  standAboveDialogs(bar)
}

/** A repeat after a reconnect changes nothing. */
export function pushAsk(frame: Down<'ultra_ask_human'>): void {
  const { reqId = '', question = '' } = frame
  if (!rules.usable(frame) || queue.some((one) => one.reqId === reqId)) return
  const kind = rules.kindOf(frame)
  queue.push({ reqId, question, kind, staleAfter: Date.now() + (rules.ttlFor(kind) || ASK_CLIENT_TTL_MS) })
  draw()
}

export function dropAsk(reqId: string): void {
  keepOnly((one) => one.reqId !== reqId)
}

export function syncAsks(reqIds: string[]): void {
  if (askSyncIsComplete(reqIds)) keepOnly(({ reqId }) => reqIds.includes(reqId))
}

/** When the page wakes. In silence: while it slept, another device may have answered. */
export function expireStaleAsks(): void {
  keepOnly((one) => !isStale(one))
}

export function renderAskHuman(): void {
  const hadFocus = bar.contains(document.activeElement)
  bar.replaceChildren(...(shown ? partsOf(shown) : []))
  bar.classList.toggle('ah-handoff', shown?.kind === 'handoff')
  bar.hidden = !shown
  drawCount()
  // To the bar and not to a key: the next question has not been read yet.
  if (!hadFocus) return
  const next = shown ? bar : cameFrom
  next?.focus({ preventScroll: true })
  if (!shown) focusScreen()
}

export function resetAskHuman(): void {
  sending = undefined
  keepOnly(() => false)
}
onWipe('approval requests', resetAskHuman)

function onfocusin({ target, relatedTarget }: FocusEvent): void {
  if (relatedTarget instanceof Node && bar.contains(relatedTarget)) return
  if (relatedTarget instanceof HTMLElement) cameFrom = relatedTarget
  // Whoever comes backwards meets the refusal first, too.
  if (target instanceof HTMLElement && target.matches('.ah-btn:focus-visible'))
    bar.querySelector<HTMLElement>('.ah-btn')?.focus()
}

function keepOnly(test: (question: Question) => boolean): void {
  queue = queue.filter(test)
  draw()
}

function isStale({ staleAfter }: Question): boolean {
  return Date.now() > staleAfter
}

/** The keys are replaced only with their question, so that no tap is lost and none goes astray. */
function draw(): void {
  if (queue[0] === shown) {
    drawCount()
    return
  }
  shown = queue[0]
  renderAskHuman()
}

function drawCount(): void {
  setText(more, queue.length > 1 ? t('askhuman.more', { n: queue.length - 1 }) : '')
}

function partsOf(asked: Question): HTMLElement[] {
  const { question, kind } = asked
  const tag = h('span', { id: 'ah-tag', class: 'ah-tag' }, rules.tagFor(kind, lookUp, 'askhuman.tag', ''))
  // The line that did not fit may be the one that matters.
  const lines = [...rules.parse(question).lines, ...(losesLines(question) ? ['…'] : [])]
  const keys = rules.choicesFor(kind, lookUp).map(({ label, allow, primary }) => {
    const look = { class: primary ? 'ah-btn ah-primary' : 'ah-btn', 'data-allow': Number(allow) }
    return h('button', { ...look, onclick: () => void answer(asked, allow) }, label)
  })
  const acts = h('div', { class: 'ah-acts' }, ...keys)
  hearOnceRead(acts)
  return [
    h('div', { class: 'ah-hd' }, tag, more),
    h(
      'div',
      { id: 'ah-body', class: 'ah-body' },
      ...lines.map((line) => h('div', { class: 'ah-line', dir: 'auto' }, line)),
    ),
    h('div', { id: 'ah-risk', class: 'ah-risk' }, rules.noticeFor(kind, lookUp)),
    acts,
  ]
}

async function answer(asked: Question, allow: boolean): Promise<void> {
  if (asked !== shown || sending || actions.blockIfNotLoggedIn()) return
  // Over a standing line the cloud would have said that somebody answered. Without one nothing is known.
  if (isStale(asked) && connAccepted()) {
    toast(
      t(queue.filter(isStale).every(({ kind }) => kind) ? 'askhuman.handoffExpired' : 'askhuman.expired'),
      NOTICE_MS,
    )
    expireStaleAsks()
    return
  }
  sending = asked
  const sent = await actions.send(rules.decisionFrame(asked.reqId, allow))
  if (sending !== asked) return
  sending = undefined
  if (sent) keepOnly((one) => one !== asked)
  // Should the line be dead, the next one brings the question again.
  if (sent) void tellIfLost()
}
