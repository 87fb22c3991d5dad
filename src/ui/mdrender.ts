/**
 * Draws the small Markdown of replies. The text is never taken as markup: it becomes text nodes inside elements made
 * here, and a link can only lead to an http or https address. The work grows with the length of the text, no faster.
 */

import { h } from './dom'
import { codeBlock } from './mdrender/code'
import { drawInline } from './mdrender/inline'
import { isTableStart, tableBlock } from './mdrender/table'

export { safeHttpUrl } from './mdrender/inline'

/** The lines of a text, and the first one not yet drawn. */
interface Reader {
  lines: string[]
  at: number
}

const FENCE = /^\s*```(.*)/s
const HEADING = /^(#{1,3})\s+(.*)/s
const LIST_ITEM = /^\s*(?:[-*]|(\d+)\.)\s+(.*)/s

export function renderMarkdown(text: string | undefined, container: HTMLElement): void {
  const reader = { lines: (text ?? '').split('\n'), at: 0 }
  container.classList.add('md')
  while (reader.at < reader.lines.length) {
    const block = readBlock(reader)
    if (!block) continue
    // Only on the finished block: the engine would search it for its direction again after every child.
    block.dir = 'auto'
    container.append(block)
  }
}

/** What was drawn, as running text: without markers and copy keys, and read without a layout. */
export function spokenText(drawn: Node): string {
  if (drawn instanceof Text) return drawn.data
  if (drawn instanceof HTMLButtonElement) return ''
  const text = Array.from(drawn.childNodes, spokenText).join('')
  return /^(DIV|LI|BR|TH|TD)$/.test(drawn.nodeName) ? `${text} ` : text
}

/** Takes at least one line. A blank one draws nothing. */
function readBlock(reader: Reader): HTMLElement | undefined {
  const line = reader.lines[reader.at++] ?? ''
  const fence = FENCE.exec(line)
  if (fence) return readCode(reader, fence[1]?.trim() ?? '')
  if (isTableStart(line, reader.lines[reader.at])) return readTable(reader, line)
  const [, hashes, title = ''] = HEADING.exec(line) ?? []
  if (hashes) return drawInline(title, h('div', { class: `md-h md-h${hashes.length}` }))
  if (LIST_ITEM.test(line)) return readList(reader, line)
  return line.trim() ? readParagraph(reader, line) : undefined
}

function readCode(reader: Reader, language: string): HTMLElement {
  const lines = takeWhile(reader, (line) => line.trim() !== '```')
  reader.at++
  return codeBlock(lines, language)
}

function readTable(reader: Reader, head: string): HTMLElement {
  const alignments = reader.lines[reader.at++] ?? ''
  const rows = takeWhile(reader, (line) => line.includes('|'))
  return tableBlock(head, alignments, rows)
}

function readList(reader: Reader, first: string): HTMLElement {
  const start = LIST_ITEM.exec(first)?.[1]
  const more = takeWhile(reader, (line, next) => {
    const item = LIST_ITEM.exec(line)
    return item !== null && Boolean(item[1]) === Boolean(start) && !isTableStart(line, next)
  })
  const list = h(start ? 'ol' : 'ul', { class: 'md-list', start })
  for (const line of [first, ...more]) list.append(drawInline(LIST_ITEM.exec(line)?.[2] ?? '', h('li')))
  return list
}

function readParagraph(reader: Reader, first: string): HTMLElement {
  const paragraph = drawInline(first, h('div', { class: 'md-p' }))
  for (const line of takeWhile(reader, isProse)) {
    paragraph.append(h('br'))
    drawInline(line, paragraph)
  }
  return paragraph
}

function isProse(line: string, next?: string): boolean {
  return (
    line.trim() !== '' && !(FENCE.test(line) || HEADING.test(line) || LIST_ITEM.test(line) || isTableStart(line, next))
  )
}

function takeWhile(reader: Reader, belongs: (line: string, next?: string) => boolean): string[] {
  const { lines, at: from } = reader
  while (reader.at < lines.length && belongs(lines[reader.at] ?? '', lines[reader.at + 1])) reader.at++
  return lines.slice(from, reader.at)
}
