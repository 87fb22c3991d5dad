/** What is selected in a message leaves as words and their structure: neither in our colours nor with our keys. */

import { h } from './dom'
import { selectionIn } from './selection'

export function copyAsWords(el: HTMLElement): void {
  el.addEventListener('copy', (event) => {
    const selected = selectionIn(el)
    if (!selected || !event.clipboardData || event.target instanceof HTMLTextAreaElement) return
    const words = h('div', null, selected.cloneContents())
    for (const key of words.querySelectorAll('.md-copy, .md-icopy')) key.remove()
    event.clipboardData.setData('text/html', words.innerHTML)
    event.clipboardData.setData('text/plain', String(getSelection()))
    event.preventDefault()
  })
}
