/** The rows of the open thread's settings sheet. Each belongs to its own block; here they only find their order. */

import { attempt, mayFail } from '@/util/attempt'
import { h } from './dom'

const PLACES = ['speak', 'voice', 'model', 'depth', 'permission', 'directory', 'engine', 'note'] as const

type Place = (typeof PLACES)[number]

interface Row {
  el: HTMLElement
  /** Gets the open thread's name. Runs with every dashboard, so it touches the page only on a change. */
  draw(name: string): void
  /** The sheet has closed: what the row had unfolded goes away. */
  fold?(): void
}

const rows: Partial<Record<Place, Row>> = {}
let body: HTMLElement | undefined

/** The rows outlive the sheet: they are off the page while it is closed, so hold your elements instead of their ids. */
export function addSettingRow(place: Place, el: HTMLElement, draw: Row['draw'], fold?: Row['fold']): void {
  rows[place] = { el, draw, fold }
  const next = PLACES.slice(PLACES.indexOf(place) + 1).find((later) => rows[later])
  settingRows().insertBefore(el, (next && rows[next]?.el) ?? null)
}

export function settingRows(): HTMLElement {
  body ??= h('div', { id: 'agentsetbody', onclick: unfoldSelect })
  return body
}

export function foldSettingRows(): void {
  for (const row of Object.values(rows)) row.fold?.()
}

export function drawSettingRows(name: string): void {
  for (const row of Object.values(rows)) attempt('settings-row', () => row.draw(name))
}

/** On a phone a label opens its list, on a computer it would only move the focus there. */
export function unfoldSelect({ target }: MouseEvent): void {
  const select = target instanceof Element && target.closest('label')?.querySelector('select')
  if (select && target !== select) void mayFail('settings-row', () => select.showPicker())
}
