/** Fenced code. A diff gets a tint per line, and its text stays exactly the code. */

import { h } from '../dom'
import { copyKey } from './copy'
import { takePieces } from './pieces'

/** File headers come first: they begin like an addition or a deletion. */
const DIFF_ROWS = [
  ['+++', 'md-df-file'],
  ['---', 'md-df-file'],
  ['+', 'md-df-add'],
  ['-', 'md-df-del'],
  ['@@', 'md-df-hunk'],
] as const

export function codeBlock(lines: string[], language: string): HTMLElement {
  const text = lines.join('\n')
  const code = language.toLowerCase() === 'diff' && takePieces(lines.length) ? diffCode(lines) : h('code', null, text)
  if (language) code.dataset.lang = language
  return h('div', { class: 'md-codewrap' }, copyKey(text), h('pre', { class: 'md-code', tabindex: 0 }, code))
}

function diffCode(lines: string[]): HTMLElement {
  const code = h('code', { class: 'md-diff' })
  for (const line of lines) {
    if (code.firstChild) code.append('\n')
    code.append(h('span', { class: DIFF_ROWS.find(([sign]) => line.startsWith(sign))?.[1] }, line))
  }
  return code
}
