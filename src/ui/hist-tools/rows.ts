/** The rows of the log that stand for history which is not there. A row keeps its element, and so the focus. */

import { t } from '@/i18n'
import { logEl } from '../bubble'
import { h, setAttr, setText } from '../dom'

/** A blank row holds the place, so that nothing moves when there is something to say. */
export type RowState = keyof typeof WORDS | 'blank'

export interface Row {
  /** The same for as long as it is the same row. */
  key: unknown
  state: RowState
  /** Null: at the end of the log. */
  before: Element | null
  tap(): void
}

const WORDS = {
  loading: 'hist.older_loading',
  retry: 'hist.older_failed',
  more: 'hist.older_more',
  done: 'hist.older_done',
  gap: 'hist.gap_loading',
} as const

let shown = new Map<unknown, HTMLElement>()

export function showRows(rows: Row[]): void {
  for (const [key, el] of shown) if (!rows.some((row) => row.key === key)) el.remove()
  shown = new Map(rows.map((row) => [row.key, paint(shown.get(row.key) ?? h('div', { onkeydown }), row)]))
}

function paint(el: HTMLElement, { state, before, tap }: Row): HTMLElement {
  const tappable = state === 'retry' || state === 'more'
  setAttr(el, 'class', `histrow ${state}`)
  setAttr(el, 'role', tappable ? 'button' : 'status')
  setAttr(el, 'tabindex', tappable ? '0' : '-1')
  setText(el, state === 'blank' ? '' : t(WORDS[state]))
  el.onclick = tappable ? tap : null
  if (!el.isConnected || el.nextElementSibling !== before) logEl.insertBefore(el, before)
  return el
}

function onkeydown(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== ' ') return
  event.preventDefault()
  if (event.target instanceof HTMLElement) event.target.click()
}
