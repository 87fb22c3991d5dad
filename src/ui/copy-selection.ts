/** What is selected in a message or a file leaves as words and their structure: neither in our colours nor with our keys. */

import { h, isShortcut } from './dom'
import { selectionIn } from './selection'

/** Part of one of these keeps its form where it is pasted only within another one; part of what such a form holds is mere words. */
const FORMS = 'table, thead, tbody, tr, ul, ol, pre'
const HOLDERS = 'td, th, li'
/** By which names other programs know what is a mere block in the log. */
const NAMES = [
  ['.md-h', 'h3'],
  ['.md-p', 'p'],
] as const

export function copyAsWords(el: HTMLElement): void {
  selectAllWithin(el)
  el.addEventListener('copy', (event) => {
    const selected = selectionIn(el)
    if (!selected || !event.clipboardData || event.target instanceof HTMLTextAreaElement) return
    const words = h('div', null, withForm(selected))
    for (const key of words.querySelectorAll('.md-copy, .md-icopy')) key.remove()
    for (const el of words.querySelectorAll('[style]')) el.removeAttribute('style')
    for (const [block, name] of NAMES)
      for (const el of words.querySelectorAll<HTMLElement>(block))
        el.replaceWith(h(name, { dir: el.dir }, ...el.childNodes))
    // Elsewhere a line break within a text is but a space.
    const html = words.innerHTML.replace(/<pre.*?<\/pre>|\n/gs, (part) => (part === '\n' ? '<br>' : part))
    event.clipboardData.setData('text/html', html)
    event.clipboardData.setData('text/plain', String(getSelection()))
    event.preventDefault()
  })
}

/** What has no form but its lines leaves as plain text. */
export function copyAsLines(el: HTMLElement): void {
  selectAllWithin(el)
  el.addEventListener('copy', (event) => {
    if (!selectionIn(el) || !event.clipboardData) return
    event.clipboardData.setData('text/plain', String(getSelection()))
    event.preventDefault()
  })
}

/** All of it, and not the header and the keys around it. */
function selectAllWithin(el: HTMLElement): void {
  el.addEventListener('keydown', (key) => {
    if (!isShortcut(key, 'A') || key.shiftKey || key.target instanceof HTMLTextAreaElement) return
    key.preventDefault()
    getSelection()?.selectAllChildren(el)
  })
}

function withForm(selected: Range): Node {
  let words: Node = selected.cloneContents()
  const { commonAncestorContainer: common } = selected
  const isOneLine = !words.textContent?.includes('\n')
  let el = common instanceof Element ? common : common.parentElement
  for (; el && !el.matches(HOLDERS); el = el.parentElement) {
    if (!el.matches(FORMS) || (isOneLine && el.matches('pre'))) continue
    const form = el.cloneNode()
    form.appendChild(words)
    words = form
  }
  return words
}
