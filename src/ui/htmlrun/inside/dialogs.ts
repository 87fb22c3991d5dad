/**
 * Questions and notices. No script can wait for an answer. So a question counts as declined, and stands in the page. Once
 * it is answered, what led to it happens once more. Where nobody has tapped anything, it is taken as answered.
 */

import type { Define } from '../inside'

export function giveDialogs(define: Define): void {
  /** Within one step of the page's script. An endless loop of them ends here. */
  const DIALOGS_MAX = 100
  /** Where the last notice lies until it is closed: after it, many a game loads itself anew. */
  const NOTICE = ''

  /** Those that what happens once more will meet, and how many it has met. */
  let answers: unknown[] = []
  let asked = 0
  let dialogs = 0
  const count = () => {
    if (++dialogs > DIALOGS_MAX) throw new Error('Too many dialogs')
    setTimeout(() => {
      dialogs = 0
    })
  }
  const ask = (words: unknown, declined: unknown, granted: unknown, preset?: string) => {
    count()
    if (asked < answers.length) return answers[asked++]
    const cause = window.event
    const target = cause?.target
    if (!cause || !(target instanceof Element) || !(cause.isTrusted || answers.length > 0)) return granted
    const before = answers
    const place = placeOf(target)
    show(words, preset, (answer) => {
      answers = [...before, preset === undefined ? true : answer]
      asked = 0
      // Many a page draws itself anew after every tap.
      const again = target.isConnected
        ? target
        : place.reduce<Element | undefined>((el, at) => el?.children[at], document.documentElement)
      again?.dispatchEvent(Reflect.construct(cause.constructor, [cause.type, cause]))
      answers = []
      asked = 0
    })
    return declined
  }
  /** Which child of which child it is. */
  const placeOf = (el: Element): number[] =>
    el.parentElement ? [...placeOf(el.parentElement), [...el.parentElement.children].indexOf(el)] : []
  define(window, 'alert', {
    value(words: unknown = '') {
      count()
      sessionStorage.setItem(NOTICE, String(words))
      show(words)
    },
  })
  define(window, 'confirm', { value: (words: unknown = '') => ask(words, false, true) })
  define(window, 'prompt', {
    value: (words: unknown = '', preset: unknown = '') =>
      ask(words, null, preset ? String(preset) : null, String(preset)),
  })

  let box: HTMLElement | undefined
  /** Notices follow each other faster than they are read. */
  let lines: string[] = []
  function show(words: unknown, preset?: string, answer?: (given: string) => void): void {
    const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, style: string, text = '') => {
      const el = document.createElement(tag)
      el.style.cssText = `all: revert; font: 16px/1.4 system-ui; ${style}`
      el.textContent = text
      return el
    }
    const line = String(words)
    lines = [...lines.filter((earlier) => earlier !== line), line].slice(-5)
    const card = make(
      'form',
      `display: inline-block; box-sizing: border-box; width: min(360px, 100%); padding: 16px; border-radius: 14px;
       background: #fff; color: #0f141d; box-shadow: 0 4px 32px rgb(0 0 0 / .4); text-align: start`,
    )
    const text = make('div', 'max-height: 50vh; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere')
    text.textContent = lines.join('\n')
    const field = make('input', 'box-sizing: border-box; width: 100%; margin-top: 12px; padding: 8px')
    field.value = preset ?? ''
    const keys = make('div', 'display: flex; justify-content: end; gap: 8px; margin-top: 12px')
    const key = 'min-width: 64px; min-height: 44px; border: 0; border-radius: 14px; background: #e6eaf1; color: inherit'
    const decline = make('button', key, '✕')
    decline.type = 'button'
    keys.append(...(answer ? [decline] : []), make('button', key, 'OK'))
    card.append(text, ...(preset === undefined ? [] : [field]), keys)

    box?.remove()
    box = make('div', 'position: fixed; z-index: 2147483647; inset: 12px 12px auto; text-align: center')
    box.attachShadow({ mode: 'open' }).append(card)
    document.documentElement.append(box)
    const close = () => {
      sessionStorage.removeItem(NOTICE)
      box?.remove()
      lines = []
    }
    decline.onclick = close
    card.onsubmit = (event) => {
      event.preventDefault()
      close()
      answer?.(field.value)
    }
    // A game has its own use for these.
    for (const type of ['keydown', 'keyup', 'keypress', 'touchstart', 'touchmove', 'touchend'])
      box.addEventListener(type, (press) => press.stopPropagation())
    if (answer) field.focus()
  }

  const unread = sessionStorage.getItem(NOTICE)
  if (unread !== null) show(unread)
}
