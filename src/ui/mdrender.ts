/**
 * Draws the small Markdown of replies. The text is never taken as markup: it becomes text nodes inside elements made
 * here, and a link can only lead to an http or https address. The work grows with the length of the text, no faster,
 * and what follows some thousand pieces shows as it was written.
 */

import { attempt } from '@/util/attempt'
import { withoutTerminalMarks } from '@/util/terminal-marks'
import { h, textParts } from './dom'
import { codeBlock } from './mdrender/code'
import { drawInline } from './mdrender/inline'
import { endsList, isListItem, listBlock } from './mdrender/list'
import { countPieces, takePieces } from './mdrender/pieces'
import { cellsOf, isTableStart, tableBlock } from './mdrender/table'

export { safeHttpUrl } from './mdrender/inline'

/** The lines of a text, and the first one not yet drawn. */
interface Reader {
  lines: string[]
  at: number
}

const FENCE = /^(\s*)(`{3,})(.*)/s
const HEADING = /^(#{1,3})\s+(.*)/s

/** Should the drawing fail, the words are shown as they were written. */
export function renderMarkdown(text: string | undefined, container: HTMLElement): void {
  container.classList.add('md')
  const blocks = attempt('markdown', () => blocksOf(withoutTerminalMarks(text ?? '')))
  container.append(blocks ?? h('div', { class: 'md-p', dir: 'auto' }, text))
}

function blocksOf(text: string): DocumentFragment {
  const reader = { lines: text.split('\n'), at: 0 }
  const blocks = new DocumentFragment()
  skipBlank(reader)
  countPieces()
  for (; reader.at < reader.lines.length; skipBlank(reader)) {
    const block = takePieces() ? readBlock(reader) : readRest(reader)
    // Only on the finished block: the engine would search it for its direction again after every child.
    block.dir = 'auto'
    blocks.append(block)
  }
  return blocks
}

/** What was drawn, as running text: without markers and copy keys, a picture by its name, and read without a layout. */
export function spokenText(drawn: Node): string {
  if (drawn instanceof Text) return drawn.data
  if (drawn instanceof HTMLImageElement) return drawn.alt
  if (drawn instanceof HTMLVideoElement) return drawn.ariaLabel ?? ''
  if (drawn instanceof HTMLButtonElement) return ''
  const text = Array.from(drawn.childNodes, spokenText).join('')
  return /^(DIV|LI|UL|OL|BR|TH|TD)$/.test(drawn.nodeName) ? ` ${text} ` : text
}

function skipBlank(reader: Reader): void {
  takeWhile(reader, (line) => !line.trim())
}

/** Takes at least one line. */
function readBlock(reader: Reader): HTMLElement {
  const line = reader.lines[reader.at++] ?? ''
  const fence = FENCE.exec(line)
  if (fence) return readCode(reader, fence)
  const columns = isTableStart(line, reader.lines[reader.at]) ? cellsOf(line).length : 0
  if (columns > 0 && takePieces(columns)) return readTable(reader, line, columns)
  const [, hashes, title = ''] = HEADING.exec(line) ?? []
  if (hashes) {
    const level = hashes.length
    return drawInline(title, h('div', { class: `md-h md-h${level}`, role: 'heading', 'aria-level': level + 2 }))
  }
  if (isListItem(line)) return readList(reader, line)
  return readParagraph(reader, line)
}

function readRest(reader: Reader): HTMLElement {
  const rest = takeWhile(reader, () => true)
  return h('div', { class: 'md-p' }, ...textParts(rest.join('\n')))
}

/** Only a fence at least as long closes it, and the code does not share the fence's indentation. */
function readCode(reader: Reader, [, indent = '', fence = '', language = '']: string[]): HTMLElement {
  const lines = takeWhile(reader, (line) => !(/^`+$/.test(line.trim()) && line.includes(fence)))
  reader.at++
  const outdent = (line: string) => line.slice(0, indent.length).trimStart() + line.slice(indent.length)
  return codeBlock(lines.map(outdent), language.trim())
}

function readTable(reader: Reader, head: string, columns: number): HTMLElement {
  const alignments = reader.lines[reader.at++] ?? ''
  const rows = takeWhile(reader, (line) => line.includes('|') && takePieces(columns))
  return tableBlock(head, alignments, rows)
}

function readList(reader: Reader, first: string): HTMLElement {
  const more = takeWhile(reader, (line, next) => !endsList(first, line) && !isTableStart(line, next) && takePieces())
  return listBlock([first, ...more])
}

function readParagraph(reader: Reader, first: string): HTMLElement {
  const paragraph = drawInline(first, h('div', { class: 'md-p' }))
  for (const line of takeWhile(reader, (line, next) => isProse(line, next) && takePieces())) {
    paragraph.append(h('br'))
    drawInline(line, paragraph)
  }
  return paragraph
}

function isProse(line: string, next?: string): boolean {
  return line.trim() !== '' && !(FENCE.test(line) || HEADING.test(line) || isListItem(line) || isTableStart(line, next))
}

function takeWhile(reader: Reader, belongs: (line: string, next?: string) => boolean): string[] {
  const { lines, at: from } = reader
  while (reader.at < lines.length && belongs(lines[reader.at] ?? '', lines[reader.at + 1])) reader.at++
  return lines.slice(from, reader.at)
}
