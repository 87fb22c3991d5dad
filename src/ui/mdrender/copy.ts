/** The copy keys of code. They say "Copied" only when the clipboard took the text. */

import { t } from '@/i18n'
import { copyText } from '@/util/clipboard'
import { announce } from '../announce'
import { h, setTip } from '../dom'

const KEY_COPIED_MS = 1500
const BADGE_COPIED_MS = 1200

/** The key with a word, in the corner of a code block. */
export function copyKey(text: string): HTMLElement {
  return copyButton('md-copy', text, KEY_COPIED_MS, (key, word) => {
    key.textContent = word
  })
}

/** The sign behind inline code. It holds no text, so that the reply's text gains none. */
export function copyBadge(text: string): HTMLElement {
  return copyButton('md-icopy', text, BADGE_COPIED_MS, setTip)
}

function copyButton(name: string, text: string, ms: number, label: (el: HTMLElement, word: string) => void) {
  const button = h('button', { type: 'button', class: name, onclick: (event) => void copy(event) })
  show(false)
  return button

  async function copy(event: Event): Promise<void> {
    event.preventDefault()
    event.stopPropagation()
    if (!(await copyText(text))) return
    show(true)
    announce(t('chat.copied'))
    setTimeout(show, ms, false)
  }

  function show(copied: boolean): void {
    button.classList.toggle('md-copied', copied)
    label(button, t(copied ? 'chat.copied' : 'chat.copy'))
  }
}
