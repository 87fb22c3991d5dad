/** No script can wait for an answer here. So a notice stands in the page, and a question is answered at once. */

import type { Define } from '../inside'

export function giveDialogs(define: Define): void {
  /** Within one step of the page's script: many a page asks until it likes the answer, and would never end. */
  const DIALOGS_MAX = 100
  /** Where the last notice lies until it is closed: after it, many a game loads itself anew. */
  const NOTICE = ''

  let dialogs = 0
  const answer = (given?: unknown) => {
    if (++dialogs > DIALOGS_MAX) throw new Error('Too many dialogs')
    setTimeout(() => {
      dialogs = 0
    })
    return given
  }
  define(window, 'confirm', { value: () => answer(true) })
  define(window, 'prompt', { value: (_: unknown, preset: unknown = '') => answer(String(preset) || null) })
  define(window, 'alert', {
    value(words: unknown = '') {
      answer()
      show(String(words))
    },
  })

  const box = document.createElement('div')
  box.style.cssText = 'all: initial; position: fixed; z-index: 2147483647; inset: 12px 12px auto; text-align: center'
  const view = box.attachShadow({ mode: 'open' })
  view.innerHTML = `<div role="alert" style="display: inline-block; box-sizing: border-box; width: min(360px, 100%);
    padding: 16px; border-radius: 14px; background: #fff; color: #0f141d; box-shadow: 0 4px 32px rgb(0 0 0 / .4);
    font: 16px/1.4 system-ui; text-align: start"><div style="max-height: 50vh; overflow: auto; white-space: pre-wrap;
    overflow-wrap: anywhere"></div><button style="display: block; min-width: 64px; min-height: 44px; border: 0;
    margin: 12px 0 0 auto; border-radius: 14px; background: #e6eaf1; color: inherit; font: inherit">OK</button></div>`
  // A game has its own use for these.
  for (const type of ['keydown', 'keyup', 'keypress', 'touchstart', 'touchmove', 'touchend'])
    box.addEventListener(type, (press) => press.stopPropagation())

  /** Notices follow each other faster than they are read. */
  let lines: string[] = []
  const show = (words: string) => {
    sessionStorage.setItem(NOTICE, words)
    lines = [...lines.filter((line) => line !== words), words].slice(-5)
    const [text, key] = view.querySelectorAll<HTMLElement>('div > *')
    if (text) text.textContent = lines.join('\n')
    if (key)
      key.onclick = () => {
        sessionStorage.removeItem(NOTICE)
        box.remove()
        lines = []
      }
    document.documentElement.append(box)
  }
  const unread = sessionStorage.getItem(NOTICE)
  if (unread !== null) show(unread)
}
