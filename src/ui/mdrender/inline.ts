/** Within one line: web addresses, code, bold and italic. A marker that is never closed is plain text. */

import { h, textParts } from '../dom'
import { copyBadge } from './copy'
import { takePieces } from './pieces'

/** What a marker turned into, and where the line goes on. */
interface Span {
  nodes: Node[]
  end: number
}

interface Marker {
  sign: string
  /** Tried where the sign stands. */
  opens: RegExp
  /** With a group: that found a nearer opening, which takes the closing. */
  closes: RegExp
  draw(text: string): Node[]
}

const ITALIC_OPENS = /(?<![a-z\d)\]](?=.[ -~]))(?<![*/])\*(?![\s*,)]|\.\w)/iy
const ITALIC_CLOSES = /(?<![\s([/*,])\*(?![*a-z\d]|\.\w)/

/** Asterisks lean on the words that they stress. In a product, a power, a glob or a call they do not. */
const BOLD: Marker = {
  sign: '**',
  opens: /(?<![a-z\d)\]*](?=..[ -~]))(?<!\/(?=..[/.]))\*\*(?![\s,)]|\/\*)/iy,
  closes: /(?<![\s([])(?<!\/(?=..\/))\*\*(?!\*)|(?<=[\s([])(\*\*)(?![\s*,)])/g,
  draw: (text) => [drawInline(text, h('strong'))],
}
const MARKERS: Marker[] = [
  { sign: '`', opens: /`/y, closes: /`/g, draw: inlineCode },
  BOLD,
  {
    sign: '*',
    opens: ITALIC_OPENS,
    closes: new RegExp(`${ITALIC_CLOSES.source}|(${ITALIC_OPENS.source})`, 'gi'),
    draw: (text) => [h('em', null, text)],
  },
]

/** Beside blanks and quotes: the punctuation of Chinese, Korean and Arabic, which no blank follows. */
const ENDS_ADDRESS = /[\s<>"'“”‘…—،؛؟、。〈-】〔-〟！-／：-＠［-｀｛-･]/
const OPENING = '([{'
const CLOSING = ')]}'
/** At the end of an address these belong to the sentence. */
const SENTENCE_SIGNS = '.,;:!?'

/** The text itself when it is an http or https address, else "". */
export function safeHttpUrl(text: string): string {
  return /^https?:\/\//i.test(text) ? text : ''
}

export function drawInline(line: string, into: HTMLElement): HTMLElement {
  const markers = /[`*]|https?:\/\//gi
  // Bold within bold says nothing, and a line of asterisks would nest without end.
  const unclosed = new Set(into.localName === 'strong' ? [BOLD] : [])
  let plainFrom = 0
  for (let marker = markers.exec(line); marker; marker = markers.exec(line)) {
    const span = marker[0].length > 1 ? addressAt(line, marker.index) : markedAt(line, marker.index, unclosed)
    if (!span) continue
    if (!takePieces()) break
    if (marker.index > plainFrom) into.append(...textParts(line.slice(plainFrom, marker.index)))
    into.append(...span.nodes)
    plainFrom = span.end
    markers.lastIndex = span.end
  }
  if (plainFrom < line.length) into.append(...textParts(line.slice(plainFrom)))
  return into
}

/** A search for a closing marker takes what it passed, stops at the next opening, or was the last of its kind in the line. */
function markedAt(line: string, at: number, unclosed: Set<Marker>): Span | undefined {
  const marker = MARKERS.find(({ opens }) => search(opens, line, at))
  if (!marker || unclosed.has(marker)) return undefined
  const from = at + marker.sign.length
  const found = search(marker.closes, line, from)
  if (!found) unclosed.add(marker)
  if (!found || found[1]) return undefined
  return { nodes: marker.draw(line.slice(from, found.index)), end: found.index + marker.sign.length }
}

function search(pattern: RegExp, line: string, from: number): RegExpExecArray | null {
  pattern.lastIndex = from
  return pattern.exec(line)
}

/** An address keeps the brackets that it opened, and ends at any other. */
function addressAt(line: string, at: number): Span {
  let end = at
  for (let open = 0; end < line.length; end++) {
    const sign = line.charAt(end)
    open += Number(OPENING.includes(sign)) - Number(CLOSING.includes(sign))
    if (open < 0 || ENDS_ADDRESS.test(sign) || line.startsWith('](', end)) break
  }
  while (SENTENCE_SIGNS.includes(line.charAt(end - 1))) end--
  return { nodes: [link(line.slice(at, end), 'md-link')], end }
}

function inlineCode(code: string): Node[] {
  const isAddress = code === code.trim() && safeHttpUrl(code)
  const words = isAddress ? link(code, 'md-icode md-link') : h('code', { class: 'md-icode' }, code)
  return [h('span', { class: 'md-ibox', dir: 'ltr' }, words, copyBadge(code))]
}

function link(address: string, classes: string): HTMLElement {
  const href = safeHttpUrl(address)
  return h('a', { class: classes, dir: 'ltr', href, target: '_blank', rel: 'noopener noreferrer' }, address)
}
