/** Tables: a head row, a row of dashes that sets the alignments, and the body. */

import { h } from '../dom'
import { drawInline } from './inline'

/** Short rows are filled up only this far: thousands of columns times thousands of bare rows would freeze the page. */
const FILLED_COLUMNS_MAX = 24

export function isTableStart(line: string, next = ''): boolean {
  const dashes = next.includes('|') ? /^:?-+:?$/ : /^:?-{2,}:?$/
  return line.includes('|') && cellsOf(next).every((cell) => dashes.test(cell))
}

export function tableBlock(head: string, alignmentRow: string, rows: string[]): HTMLElement {
  const columns = cellsOf(head).length
  const alignments = cellsOf(alignmentRow).map(alignmentOf)

  function row(line: string, tag: 'th' | 'td'): HTMLElement {
    const cells = cellsOf(line, columns)
    const count = Math.min(columns, Math.max(cells.length, FILLED_COLUMNS_MAX))
    const tr = h('tr')
    for (let i = 0; i < count; i++) {
      // Its words have a direction of their own. As a `bdi` they would not count towards the table's.
      tr.append(h(tag, { 'data-align': alignments[i] }, drawInline(cells[i] ?? '', h('span'))))
    }
    return tr
  }

  const body = h('tbody')
  for (const line of rows) body.append(row(line, 'td'))
  const table = h('table', { class: 'md-table' }, h('thead', null, row(head, 'th')), body)
  return h('div', { class: 'md-tablewrap', tabindex: 0 }, table)
}

/** Cells beyond `most` stay in the last one, with their bars. One behind a backslash belongs to its cell. */
export function cellsOf(line: string, most = Infinity): string[] {
  const cells = line
    .trim()
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
  if (cells.length > most) cells.push(cells.splice(most - 1).join('|'))
  return cells.map((cell) => cell.trim().replaceAll('\\|', '|'))
}

function alignmentOf(dashes: string): string | undefined {
  if (dashes.endsWith(':')) return dashes.startsWith(':') ? 'center' : 'right'
  return dashes.startsWith(':') ? 'left' : undefined
}
