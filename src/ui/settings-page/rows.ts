/** What the settings page is made of: groups, rows and their cells. Every text carries its key for a change of language. */

import { type MessageKey, t } from '@/i18n'
import { type Child, h, type Props, setAttr, setText } from '../dom'
import { icon } from '../icon'

/** A card of rows under an optional title. The style sheet hides it while none of its rows shows. */
export function group(
  { title, class: extra = '' }: { title?: MessageKey; class?: string },
  ...rows: Child[]
): HTMLElement {
  return h(
    'section',
    { class: `setpg-grp ${extra}` },
    title && h('h2', { class: 'setpg-ttl', 'data-i18n': title }, t(title)),
    h('div', { class: 'setpg-card' }, ...rows),
  )
}

/** A row that opens something: a link when it has an address, else a button. */
export function opener(props: Props, ...cells: Child[]): HTMLElement {
  return h(props.href ? 'a' : 'button', { ...props, class: 'setpg-row' }, ...cells, chevron())
}

/** A row that only tells. */
export function info(id: string, ...cells: Child[]): HTMLElement {
  return h('div', { id, class: 'setpg-row setpg-info' }, ...cells)
}

/** A row whose tap loses something. It is its own label, without icon or chevron. */
export function danger(key: MessageKey, props: Props): HTMLElement {
  return h('button', { ...props, class: 'setpg-row danger-row', 'data-i18n': key }, t(key))
}

export function label(key: MessageKey): HTMLElement {
  return h('span', { class: 'metab-rt', 'data-i18n': key }, t(key))
}

export function chevron(): HTMLElement {
  return h('span', { class: 'metab-chev' }, icon('chevron-right', 'flip'))
}

export function relabel(el: HTMLElement, key: MessageKey): void {
  setAttr(el, 'data-i18n', key)
  setText(el, t(key))
}
