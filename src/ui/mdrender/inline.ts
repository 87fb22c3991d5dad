/** Within one line: web addresses, code, bold and italic. A marker that is never closed is plain text. */

import { h } from '../dom'
import { copyBadge } from './copy'

/** What a marker turned into, and where the line goes on. */
interface Span {
  nodes: Node[]
  end: number
}

const ADDRESS = /[^\s<>"']*/y
/** At the end of an address these belong to the sentence. */
const CLOSING_SIGNS = ')].,;:!?》】）'

/** The text itself when it is an http or https address, else "". */
export function safeHttpUrl(text: string): string {
  return /^https?:\/\//i.test(text) ? text : ''
}

export function drawInline(line: string, into: HTMLElement): HTMLElement {
  const markers = /[`*]|https?:\/\//gi
  let plainFrom = 0
  for (let marker = markers.exec(line); marker; marker = markers.exec(line)) {
    const span = spanAt(line, marker.index)
    if (!span) continue
    if (marker.index > plainFrom) into.append(line.slice(plainFrom, marker.index))
    into.append(...span.nodes)
    plainFrom = span.end
    markers.lastIndex = span.end
  }
  if (plainFrom < line.length) into.append(line.slice(plainFrom))
  return into
}

/** A search for a closing marker either takes what it passed, or was the last of its kind in the line. */
function spanAt(line: string, at: number): Span | undefined {
  if (line[at] === '`') return enclosed(line, at, '`', inlineCode)
  if (line.startsWith('**', at)) return enclosed(line, at, '**', (text) => [drawInline(text, h('strong'))])
  if (line[at] !== '*') return addressAt(line, at)
  return line[at + 1] === ' ' ? undefined : enclosed(line, at, '*', (text) => [h('em', null, text)])
}

function enclosed(line: string, at: number, marker: string, draw: (text: string) => Node[]): Span | undefined {
  const from = at + marker.length
  const to = line.indexOf(marker, from)
  return to < 0 ? undefined : { nodes: draw(line.slice(from, to)), end: to + marker.length }
}

function addressAt(line: string, at: number): Span {
  ADDRESS.lastIndex = at
  ADDRESS.test(line)
  let end = ADDRESS.lastIndex
  while (CLOSING_SIGNS.includes(line.charAt(end - 1))) end--
  return { nodes: [link(line.slice(at, end), 'md-link')], end }
}

function inlineCode(code: string): Node[] {
  const isAddress = code === code.trim() && safeHttpUrl(code)
  return [isAddress ? link(code, 'md-icode md-link') : h('code', { class: 'md-icode' }, code), copyBadge(code)]
}

function link(address: string, classes: string): HTMLElement {
  return h('a', { class: classes, href: safeHttpUrl(address), target: '_blank', rel: 'noopener noreferrer' }, address)
}
