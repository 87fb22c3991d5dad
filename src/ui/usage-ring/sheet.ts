/** The usage sheet: figures first, bars second. */

import { t } from '@/i18n'
import { type Child, h, setAttr, setText } from '../dom'
import { icon } from '../icon'
import { createRefill } from '../refill'
import { openSheet, sheetHead } from '../sheet'
import type { Category, ContextRead, RingView } from './model'
import type { PlanPart } from './plan'
import type { Tone } from './words'

export interface UsageSheet {
  draw(view: RingView): void
  close(): void
}

const PALETTE_SIZE = 6
/** A category that is there at all can be seen. */
const SLIVER_PCT = 0.4

export function openUsageSheet(first: RingView, sendCompact: () => void, onClose: () => void): UsageSheet {
  let view = first
  let expanded = false
  const body = h('div')
  const refill = createRefill(body)
  const head = sheetHead(titleOf(view), () => sheet.close())
  const sheet = openSheet({ id: 'usheet', label: titleOf(view), onClose }, head, body)
  draw(view)
  return { draw, close: sheet.close }

  function draw(next: RingView): void {
    view = next
    const { ctx, plan, compact } = view
    setText(head.firstChild ?? head, titleOf(view))
    setAttr(sheet.panel, 'aria-label', titleOf(view))
    refill([ctx, plan, compact, expanded], () => [
      ctx.state !== 'na' &&
        section(contextHead(), ...(ctx.state === 'ok' ? contextFigures(ctx, expanded) : []), ...compactKey()),
      plan.state !== 'na' && planSection(plan, ctx.state !== 'na'),
    ])
  }

  function contextHead(): HTMLElement {
    const { ctx } = view
    const name = h('span', null, t('ring.ctx'))
    const figure = h('bdi', { class: ctx.state === 'ok' ? undefined : 'us-unread' }, ctx.text)
    if (ctx.state !== 'ok' || !ctx.cats) return h('div', { class: 'us-row us-ctx' }, name, figure)
    const fold = { class: 'us-row us-ctx', 'data-key': 'ctx', 'aria-expanded': String(expanded), onclick: toggle }
    return h('button', fold, name, figure, icon('chevron-down'))
  }

  function toggle(): void {
    expanded = !expanded
    draw(view)
  }

  /** The reason is written out: a touch screen shows no tooltip. */
  function compactKey(): Child[] {
    const { show, disabled, note } = view.compact
    if (!show) return []
    const look = { class: 'cfmbtn us-compact', 'data-key': 'compact', 'aria-describedby': disabled && 'ur-why' }
    return [
      h('button', { ...look, disabled, onclick: compactNow }, t('ring.compact')),
      disabled && h('p', { id: 'ur-why', class: 'us-note' }, note),
    ]
  }

  function compactNow(): void {
    sheet.close()
    sendCompact()
  }
}

function titleOf({ ctx, plan }: RingView): string {
  if (ctx.state === 'na') return plan.title
  return t(plan.state === 'na' ? 'ring.ctx' : 'ring.card_aria')
}

function contextFigures({ cats, max, pct, tone, note, auto }: ContextRead, expanded: boolean): Child[] {
  return [
    cats ? stackedBar(cats, max) : singleBar(pct, tone),
    ...(cats && expanded ? cats.map(categoryLine) : []),
    ...[note, auto].map((line) => line && h('p', { class: 'us-note' }, line)),
  ]
}

function planSection({ title, note, rows }: PlanPart, titled: boolean): HTMLElement {
  const head = [titled && h('span', null, title), note && h('span', { class: 'warn' }, note)]
  return section(
    head.some(Boolean) && h('div', { class: 'us-row us-title' }, ...head),
    ...rows.flatMap(({ label, reset, text, pct, tone }) => [
      h('div', { class: 'us-row' }, h('span', null, label), h('span', null, reset, h('b', { class: tone }, text))),
      singleBar(pct, tone),
    ]),
  )
}

function section(...content: Child[]): HTMLElement {
  return h('section', { class: 'us-sec' }, ...content)
}

function singleBar(pct: number, tone: Tone): HTMLElement {
  return h('div', { class: 'us-bar' }, stretch(tone, pct))
}

function stackedBar(cats: Category[], max: number): HTMLElement {
  const stretches = cats.map(
    (cat, at) =>
      cat.kind !== 'free' &&
      cat.tokens > 0 &&
      stretch(colourOf(cat, at), Math.max((cat.tokens / max) * 100, SLIVER_PCT)),
  )
  return h('div', { class: 'us-bar' }, ...stretches)
}

function stretch(colour: string, pct: number): HTMLElement {
  return h('i', { class: colour, style: `inline-size:${Math.min(Math.max(pct, 0), 100)}%` })
}

function categoryLine(cat: Category, at: number): HTMLElement {
  const dot = h('i', { class: colourOf(cat, at) })
  return h('div', { class: 'us-cat' }, dot, h('span', null, cat.label), h('span', null, cat.text))
}

/** By its place in the whole list, so that a category keeps its colour whether or not others are drawn. */
function colourOf({ kind }: Category, at: number): string {
  return kind === 'free' || kind === 'buffer' ? kind : `p${at % PALETTE_SIZE}`
}
