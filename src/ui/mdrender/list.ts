/** Lists. Indented items form a list of their own inside the item above, with their own numbers. */

import { h } from '../dom'
import { drawInline } from './inline'

interface Item {
  indent: number
  /** Of an ordered item. */
  number?: string
  text: string
}

const LIST_ITEM = /^(\s*)(?:[-*]|(\d+)\.)\s+(.*)/s
/** One blank more or less only lines up "9." with "10.". */
const LEVEL_BLANKS = 2
/** Deeper items would have no room left for their words. */
const LEVELS_MAX = 6

export function isListItem(line: string): boolean {
  return LIST_ITEM.test(line)
}

/** Whether `line` is outside the list that began with `first`. */
export function endsList(first: string, line: string): boolean {
  return !isListItem(line) || isOutside(itemOf(line), itemOf(first))
}

export function listBlock([firstLine = '', ...more]: string[]): HTMLElement {
  const outermost = levelOf(itemOf(firstLine))
  // Parted from its outer item by a blank line or some code.
  if (outermost.head.indent >= LEVEL_BLANKS) outermost.list.classList.add('md-inset')

  const open = [outermost]
  const innermost = () => open.at(-1) ?? outermost
  for (const item of [firstLine, ...more].map(itemOf)) {
    while (open.length > 1 && isOutside(item, innermost().head)) open.pop()
    if (isDeeper(item, innermost().head) && open.length < LEVELS_MAX) {
      const inner = levelOf(item)
      innermost().list.lastElementChild?.append(inner.list)
      open.push(inner)
    }
    innermost().list.append(drawInline(item.text, h('li')))
  }
  return outermost.list
}

function levelOf(head: Item) {
  return { head, list: h(head.number ? 'ol' : 'ul', { class: 'md-list', start: head.number }) }
}

function itemOf(line: string): Item {
  const [, blanks = '', number, text = ''] = LIST_ITEM.exec(line) ?? []
  return { indent: blanks.replaceAll('\t', '    ').length, number, text }
}

function isOutside(item: Item, head: Item): boolean {
  return isDeeper(head, item) || (!isDeeper(item, head) && !item.number !== !head.number)
}

function isDeeper(item: Item, than: Item): boolean {
  return item.indent - than.indent >= LEVEL_BLANKS
}
