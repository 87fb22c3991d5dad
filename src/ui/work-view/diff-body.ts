/** The scrolling part of the change sheet. It can hold 60,000 rows, so rows are drawn only as the reader comes near. */

import { t } from '@/i18n'
import type { DiffBlock, DiffRow, DiffSheet } from '@/viewcore/activity-humanize'
import { copyAsLines } from '../copy-selection'
import { h } from '../dom'
import { inNextFrame } from '../frame'

type View = (unfolded: Record<number, boolean>) => DiffSheet

const PAGE_ROWS = 50
const AHEAD = '100% 0px'
const SIGNS: Partial<Record<DiffRow['k'], string>> = { add: '+', del: '−' }

export function createDiffBody(label: string) {
  const waiting = h('p', { class: 'wkd-note wkd-wait', role: 'status' }, t('acw.diff.loading'))
  const el = h('div', { class: 'wkd-b', tabindex: 0, role: 'document', 'aria-label': label }, waiting)
  copyAsLines(el)
  const undrawn = new Map<Element, DiffRow[]>()
  const watcher = new IntersectionObserver(
    (seen) => {
      for (const { target, isIntersecting } of seen) if (isIntersecting) drawPage(target)
    },
    { root: el, rootMargin: AHEAD },
  )
  return { el, show, release: () => watcher.disconnect() }

  function show(view: View): void {
    const { note, part, blocks } = view({})
    waiting.className = 'wkd-note'
    waiting.textContent = note
    el.append(...words('wkd-part', part))

    // What fills the screen is painted first; the other edits follow a frame later.
    const later = blocks.map((block, at) => () => el.append(blockEl(block, () => view({ [at]: true }).blocks[at])))
    let drawnRows = 0
    while (drawnRows < PAGE_ROWS && later.length > 0) {
      later.shift()?.()
      for (const [page, rows] of undrawn) {
        if (drawnRows >= PAGE_ROWS) break
        drawnRows += rows.length
        drawPage(page)
      }
    }
    const drawRest = () => {
      if (el.isConnected) for (const draw of later) draw()
    }
    inNextFrame(() => () => inNextFrame(() => drawRest))
  }

  function blockEl({ head, path, say, rows, more, cut }: DiffBlock, whole: () => DiffBlock | undefined): HTMLElement {
    const title = [head, head && path && ' · ', path && h('bdi', { dir: 'ltr' }, path)].filter(Boolean)
    const list = h('div', { class: 'wkd-rows', dir: 'ltr' }, ...pagesOf(rows))
    const moreKey = h('button', { class: 'wkd-more', onclick: unfold }, t('acw.diff.more', { n: more }))
    return h(
      'section',
      { class: 'wkd-blk' },
      title.length > 0 && h('h3', { class: 'wkd-bh' }, ...title),
      ...words('wkd-say', say),
      rows.length > 0 && list,
      more > 0 && moreKey,
      ...words('wkd-cut', cut),
    )

    /** The rows that stand stay, and with them the reader's place. */
    function unfold(): void {
      el.focus({ preventScroll: true })
      list.append(...pagesOf(whole()?.rows.slice(rows.length) ?? []))
      moreKey.remove()
    }
  }

  function pagesOf(rows: DiffRow[]): HTMLElement[] {
    return Array.from({ length: Math.ceil(rows.length / PAGE_ROWS) }, (_, at) => {
      const own = rows.slice(at * PAGE_ROWS, (at + 1) * PAGE_ROWS)
      const page = h('div', { class: 'wkd-page' })
      page.style.setProperty('--rows', String(own.length))
      undrawn.set(page, own)
      watcher.observe(page)
      return page
    })
  }

  function drawPage(page: Element): void {
    page.append(...(undrawn.get(page) ?? []).map(rowEl))
    undrawn.delete(page)
    watcher.unobserve(page)
  }
}

function rowEl({ k, o, n, t: text }: DiffRow): HTMLElement {
  const cell = (name: string, content: string | number) => h('span', { class: `wkd-${name}` }, content)
  const margin = k === 'hunk' ? [] : [cell('o', o || ''), cell('n', n || ''), cell('s', SIGNS[k] ?? '')]
  return h('div', { class: `wkd-l k-${k}` }, ...margin, cell('t', text))
}

function words(name: string, text: string): HTMLElement[] {
  return text ? [h('p', { class: name }, text)] : []
}
