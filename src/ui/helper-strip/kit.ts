/** The small pieces of which task cards and lanes are both made, and what of them is unfolded. */

import { t } from '@/i18n'
import { ActivityHumanize } from '@/viewcore/activity-humanize'
import type { HelperLane, HelperState, HelperTask } from '@/wire/types'
import { type Child, h, setText } from '../dom'
import { isLive, now, skew } from './ledger'
import { laneRawRows } from './raw-log'

type Fold = 'ended' | 'card' | 'phase' | 'lane'

/** By kind and key, so that it outlives every redraw. */
export const unfolded = new Set<string>()

export function foldId(fold: Fold, key = ''): string {
  return `${fold} ${key}`
}

export function isUnfolded(fold: Fold, key = ''): boolean {
  return unfolded.has(foldId(fold, key))
}

/** A row that unfolds something; the sheet hears its tap. */
export function foldKey(className: string, fold: Fold, key: string, ...content: Child[]): HTMLElement {
  const state = { 'data-fold': foldId(fold, key), 'aria-expanded': String(isUnfolded(fold, key)) }
  return h('button', { class: className, ...state }, ...content)
}

export function arrow(): HTMLElement {
  return h('span', { class: 'hs-arw', 'aria-hidden': 'true' }, '›')
}

export function dot(state: HelperState): HTMLElement {
  return h('i', { class: `hs-dot st-${state}` })
}

export function stateText(state: HelperState): string {
  return t(`acw.hp.st_${state}`)
}

/** Parts of one line, each in its own direction. */
export function dotted(...parts: Child[]): Child[] {
  return parts.filter(Boolean).flatMap((part, at) => [at > 0 && ' · ', h('bdi', null, part)])
}

/** Words that an agent was given or handed back. */
export function said(words: string | undefined): HTMLElement {
  return h('div', { class: words ? 'hs-said' : 'hs-said none', dir: 'auto' }, words || t('acw.hp.no_result'))
}

/** Empty until `windClocks` comes by. Nothing without a start. */
export function clockEl({ startAt, endAt }: HelperTask | HelperLane, state: HelperState): HTMLElement | null {
  return startAt ? h('span', { class: 'hs-el', 'data-s': startAt, 'data-e': (!isLive(state) && endAt) || 0 }) : null
}

export function windClocks(within: Element): void {
  const time = now()
  for (const el of within.querySelectorAll<HTMLElement>('.hs-el:is(:empty, [data-e="0"])')) {
    setText(el, fmtDur((Number(el.dataset.e) || time) - Number(el.dataset.s)))
  }
}

export function rawLogEl(lane: HelperLane): HTMLElement {
  const { rows, early } = laneRawRows(lane)
  const note = (text: string) => h('p', { class: 'hs-raw-note' }, text)
  const lines = rows.map(({ at, k, x }) =>
    h(
      'p',
      { class: k === 'error' ? 'hs-raw-l error' : 'hs-raw-l', dir: 'ltr' },
      h('span', null, ActivityHumanize.clockText(at - skew)),
      k === 'tool' ? `▸ ${x}` : x,
    ),
  )
  return h(
    'div',
    { class: 'hs-raw', role: 'log', 'aria-label': t('acw.hp.raw'), tabindex: 0, 'data-lane': lane.i },
    h('p', { class: 'hs-cap' }, t('acw.hp.raw')),
    early && note(t('acw.hp.raw_earlier')),
    rows.length === 0 && note(t('acw.hp.raw_none')),
    ...lines,
  )
}

function fmtDur(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return t('acw.bg.sec', { n: seconds })
  if (minutes < 60) return t('acw.bg.min', { m: minutes, s: seconds % 60 })
  return t('acw.hp.hour', { h: Math.floor(minutes / 60), m: minutes % 60 })
}
