/** The usage ring of an agent's thread, and all that draws from the same view: its sheet, the compact keys, the line in the log. */

import './usage-ring.css'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { figuresRowOf } from '@/util/brain-name'
import { personTable } from '@/util/person-table'
import { onThreadCleared } from '@/util/thread-cleared'
import type { ThreadId, UsageReading } from '@/wire/types'
import { initCompactControls, refreshCompactButton } from './compact-button'
import { h, setAttr, setText } from './dom'
import { leave, reside } from './log-patch'
import { type RingView, ringModel } from './usage-ring/model'
import { openUsageSheet, type UsageSheet } from './usage-ring/sheet'
import { pctText } from './usage-ring/words'

export interface UsageRingDeps {
  /** Its usual place, and the one it takes while that is hidden. */
  bar: HTMLElement
  headRight: HTMLElement
  getDashAt(): number
  live(thread: ThreadId): UsageReading | undefined
  busy(thread: ThreadId): boolean
  hasMsgs(thread: ThreadId): boolean
  sendCompact(): void
}

const SVG = 'http://www.w3.org/2000/svg'
const RADIUS = 7.25
const ROUND = 2 * Math.PI * RADIUS

/** Thread → when its last usage frame, or a reset of it, came. */
const liveAt = personTable<number>()
let deps: UsageRingDeps
let key: HTMLElement
let arc: Element
let compactingLine: HTMLElement
let view: RingView | undefined
let sheet: UsageSheet | undefined

export function initUsageRing(record: UsageRingDeps): void {
  deps = record
  const gauge = document.createElementNS(SVG, 'svg')
  gauge.setAttribute('viewBox', '0 0 20 20')
  gauge.setAttribute('aria-hidden', 'true')
  arc = circle()
  gauge.append(circle(), arc)
  key = h('button', { type: 'button', id: 'ringbtn', 'aria-haspopup': 'dialog', onclick: openRingSheet }, gauge)
  compactingLine = h('div', { class: 'cmp-live', role: 'status' })
  initCompactControls({ openContext: openRingSheet, sendCompact: deps.sendCompact })
}

export function noteRingUsage(thread: ThreadId): void {
  liveAt[thread] = Date.now()
  refreshRing()
}
onThreadCleared(noteRingUsage)

export function refreshRing(): void {
  const thread = activeBrain
  const row = figuresRowOf(thread)
  view =
    row &&
    ringModel({
      row,
      dashAt: deps.getDashAt(),
      live: deps.live(thread),
      liveAt: liveAt[thread] ?? 0,
      now: Date.now(),
      busy: deps.busy(thread),
      hasMsgs: deps.hasMsgs(thread),
    })
  refreshCompactButton(view)
  paintRing()
  syncCompactingLine(Boolean(row?.compacting))
  if (view) sheet?.draw(view)
  else sheet?.close()
}

function openRingSheet(): void {
  refreshRing()
  if (!view || sheet) return
  sheet = openUsageSheet(view, deps.sendCompact, () => {
    sheet = undefined
    paintRing()
  })
  paintRing()
}

function paintRing(): void {
  key.toggleAttribute('hidden', !view)
  setAttr(key, 'aria-label', view ? nameOf(view) : null)
  if (!view) return
  const inBar = !deps.bar.hidden
  const host = inBar ? deps.bar : deps.headRight
  if (key.parentNode !== host) host.insertBefore(key, host.querySelector(':scope > #speaktoggle'))
  const filled = (Math.min(Math.max(view.ring.pct ?? 0, 0), 100) / 100) * ROUND
  setAttr(arc, 'stroke-dasharray', `${filled.toFixed(2)} ${ROUND.toFixed(2)}`)
  setAttr(key, 'class', `ringbtn ${inBar ? 'inbar' : 'hbtn'} ${view.ring.tone}`)
  setAttr(key, 'aria-expanded', String(sheet !== undefined))
}

function nameOf({ ring, ctx, plan }: RingView): string {
  const what =
    ring.from === 'none'
      ? `${t('ring.ctx')} · ${ctx.text}`
      : `${t(ring.from === 'ctx' ? 'ring.ctx' : 'ring.plan')} ${pctText(ring.pct)}`
  return ctx.state === 'na' || plan.state === 'na' ? what : t('ring.aria', { what })
}

function syncCompactingLine(compacting: boolean): void {
  setText(compactingLine, t('acw.compacting'))
  if (compacting) reside(compactingLine, { end: 'compacting' })
  else leave(compactingLine)
}

function circle(): Element {
  const el = document.createElementNS(SVG, 'circle')
  for (const [name, value] of Object.entries({ cx: 10, cy: 10, r: RADIUS })) el.setAttribute(name, String(value))
  return el
}
