/** A menu of choices under or over its key, as the model and the thinking depth have. */

import './option-menu.css'
import { type Child, closestTo, h, isComposing, setAttr } from './dom'

export interface OptionMenu {
  el: HTMLElement
  /** Holds the rows, and nothing else. */
  list: HTMLElement
  isOpen(): boolean
  show(open: boolean): void
}

export interface Option {
  value: string
  label: string
  hint?: string
  selected: boolean
  pending?: boolean
}

/** `onEscape` is to close it. The arrow keys walk its rows, starting from `key`. */
export function createOptionMenu(id: string, key: HTMLElement, onEscape: () => void): OptionMenu {
  const list = h('div', { role: 'listbox' })
  const el = h('div', { id, class: 'optmenu', hidden: true, onmousedown: keepKeyboardUp }, list)
  const isOpen = () => !el.hidden
  for (const part of [key, el]) part.addEventListener('keydown', onKey)
  return { el, list, isOpen, show }

  function show(open: boolean): void {
    if (!open && el.contains(document.activeElement)) key.focus({ preventScroll: true })
    el.toggleAttribute('hidden', !open)
    setAttr(key, 'aria-expanded', key.hasAttribute('aria-haspopup') ? String(open) : null)
  }

  function closeUnlessHere(): void {
    if (document.activeElement !== key && !el.contains(document.activeElement)) onEscape()
  }

  function onKey(event: KeyboardEvent): void {
    if (!isOpen() || isComposing(event)) return
    const rows = [...list.querySelectorAll('button')]
    const at = rows.findIndex((row) => row.matches(':focus'))
    // The focus moves after the key has been heard.
    if (event.key === 'Tab') setTimeout(closeUnlessHere)
    if (event.key === 'Escape') onEscape()
    else if (event.key === 'ArrowDown') rows[(at + 1) % rows.length]?.focus()
    else if (event.key === 'ArrowUp') rows.at(Math.max(at, 0) - 1)?.focus()
    else return
    event.preventDefault()
  }
}

/** Puts a chip's bar and its menu into the footer, which a shell does not have. A press elsewhere is to `close` it. */
export function floatAboveComposer(bar: HTMLElement, menu: OptionMenu, close: () => void): void {
  document.querySelector('footer > :is(#mobile-compact-controls, .compose)')?.before(bar, menu.el)
  document.addEventListener('pointerdown', (press) => {
    if (menu.isOpen() && !press.composedPath().some((el) => el === bar || el === menu.el)) close()
  })
}

export function optionRow(option: Option, onPick: (value: string) => void, ...marks: Child[]): HTMLElement {
  const { value, label, hint, selected, pending } = option
  return h(
    'button',
    {
      type: 'button',
      class: `mdlrow${selected ? ' on' : ''}${pending ? ' pending' : ''}`,
      role: 'option',
      'aria-selected': String(selected),
      'data-key': `=${value}`,
      onclick: () => onPick(value),
    },
    h('span', { class: 'optname' }, h('bdi', null, label), hint && h('small', null, hint)),
    ...marks,
  )
}

/** A press in the menu leaves the focus in the composer, unless it is meant for the menu's own field. */
function keepKeyboardUp(press: MouseEvent): void {
  if (!closestTo(press, 'input')) press.preventDefault()
}
