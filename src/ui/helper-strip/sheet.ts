/**
 * The sheet of a thread's background tasks. A row is drawn anew only when it would look different, so that a tap, a
 * selection and the focus survive whatever happens to the others; each second only the clocks move.
 */

import { t } from '@/i18n'
import type { HelperTask } from '@/wire/types'
import { closestTo, h, setAttr, setText } from '../dom'
import { selectionIn } from '../selection'
import { openSheet, type Sheet, sheetHead } from '../sheet'
import { cardEl, cardSignature } from './card'
import { arrow, foldKey, isUnfolded, unfolded, windClocks } from './kit'
import { remoteLane } from './lanes'
import { isLive } from './ledger'
import './sheet.css'

interface Row {
  key: string
  sig: string
  draw(): HTMLElement
}

const TICK_MS = 1000

let shown: { sheet: Sheet; list: HTMLElement; tasks(): HelperTask[] } | undefined
const drawn = new Map<string, { sig: string; el: HTMLElement }>()
let tick = 0

/** `hid`: the task to bring into view. */
export function openTaskSheet(tasks: () => HelperTask[], hid?: string): void {
  if (!shown) {
    const list = h('div', { class: 'hs-list', onclick: flip })
    const options = { id: 'hsheet', panelClass: 'hsheet', label: t('acw.hp.title'), onClose }
    shown = { list, tasks, sheet: openSheet(options, sheetHead(options.label, closeTaskSheet), list) }
  }
  renderSheet()
  drawn.get(`card ${hid}`)?.el.scrollIntoView({ block: 'nearest' })
}

export function closeTaskSheet(): void {
  shown?.sheet.close()
}

/** `asked`: by the reader's own tap, which no selection holds up. */
export function renderSheet(asked = false): void {
  if (!shown) return
  const { sheet, list } = shown
  const tasks = shown.tasks()
  setAttr(sheet.panel, 'aria-label', t('acw.hp.title'))
  setText(sheet.panel.querySelector('h2') ?? h('h2'), t('acw.hp.title'))
  const waits = !asked && selectionIn(list)
  if (!waits) patch(list, rowsOf(tasks), sheet.panel)
  windClocks(list)

  clearTimeout(tick)
  if (waits || tasks.some(({ state }) => isLive(state)))
    tick = window.setTimeout(renderSheet, TICK_MS - (Date.now() % TICK_MS))
}

function onClose(): void {
  shown = undefined
  drawn.clear()
  clearTimeout(tick)
}

function flip(tap: Event): void {
  const id = closestTo(tap, '[data-fold]')?.dataset.fold
  if (!id) return
  if (!unfolded.delete(id)) unfolded.add(id)
  renderSheet(true)
}

function rowsOf(tasks: HelperTask[]): Row[] {
  const line = (key: string, text: string, tag: 'p' | 'h3') => ({
    key,
    sig: text,
    draw: () => h(tag, { class: `hs-${key}` }, text),
  })
  const card = (task: HelperTask) => ({ key: `card ${task.hid}`, sig: cardSignature(task), draw: () => cardEl(task) })
  const group = (key: string, title: string, members: HelperTask[]) =>
    members.length > 0 ? [line(key, `${title} · ${members.length}`, 'h3'), ...members.map(card)] : []
  if (tasks.length === 0) return [line('empty', t('acw.hp.empty'), 'p')]

  const live = tasks.filter(({ state }) => isLive(state))
  const ended = tasks.slice(live.length)
  const own = live.filter((task) => !remoteLane(task))
  const rows: Row[] =
    own.length === live.length
      ? live.map(card)
      : [
          ...group('grp own', t('acw.hp.grp_self'), own),
          ...group('grp pc', t('acw.hp.grp_pc'), live.filter(remoteLane)),
        ]
  if (ended.length === 0) return rows

  const open = isUnfolded('ended')
  const title = t('acw.hp.done_n', { n: ended.length })
  const toggle = { key: 'ended', sig: `${title} ${open}`, draw: () => foldKey('hs-ended', 'ended', '', title, arrow()) }
  return [...rows, toggle, ...(open ? ended.map(card) : [])]
}

function patch(list: HTMLElement, rows: Row[], dialog: HTMLElement): void {
  const focused =
    document.activeElement instanceof HTMLElement && list.contains(document.activeElement)
      ? document.activeElement
      : null
  const focusedRow = [...drawn].find(([, { el }]) => el.contains(focused))?.[0] ?? ''
  for (const [key, { el }] of drawn) {
    if (rows.some((row) => row.key === key)) continue
    drawn.delete(key)
    el.remove()
  }
  rows.forEach((row, at) => {
    const el = upToDate(row)
    if (list.children[at] !== el) list.insertBefore(el, list.children[at] ?? null)
  })
  if (focused && focused !== document.activeElement)
    (heirOf(focused, drawn.get(focusedRow)?.el) ?? dialog).focus({ preventScroll: true })
}

function upToDate({ key, sig, draw }: Row): HTMLElement {
  const had = drawn.get(key)
  if (had?.sig === sig) return had.el
  const el = draw()
  drawn.set(key, { sig, el })
  if (!had) return el
  const logs = Array.from(
    had.el.querySelectorAll<HTMLElement>('.hs-raw'),
    (log) => [log.dataset.lane, log.scrollTop] as const,
  )
  had.el.replaceWith(el)
  for (const [lane, top] of logs) if (top > 0) el.querySelector(`.hs-raw[data-lane="${lane}"]`)?.scrollTo({ top })
  return el
}

/** The same control in the row's new drawing; for a Stop key that has gone, the card's head. */
function heirOf({ className, dataset }: HTMLElement, row: HTMLElement | undefined): HTMLElement | undefined {
  const stops = row
    ? [row, ...row.querySelectorAll<HTMLElement>('button, .hs-raw')].filter((el) => el.tabIndex >= 0)
    : []
  const isSame = (el: HTMLElement) =>
    dataset.fold ? el.dataset.fold === dataset.fold : el.className === className && el.dataset.lane === dataset.lane
  return stops.find(isSame) ?? stops.find((el) => el.matches('.hs-h'))
}
