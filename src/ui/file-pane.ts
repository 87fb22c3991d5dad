/** What the document pane and the run pane have in common. Their parts show by the class `live` alone. */

import { type MessageKey, t } from '@/i18n'
import { h, type Props } from './dom'
import { icon } from './icon'
import type { IconName } from './icon-names'

/** An element with a fixed text, which follows the display language. */
export function worded<Tag extends 'p' | 'span' | 'button'>(tag: Tag, key: MessageKey, props: Props) {
  return h(tag, { ...props, 'data-i18n': key }, t(key))
}

export function closeKey(className: string, onclick: () => void): HTMLElement {
  return iconKey('x', 'common.close', { class: `iconbtn ${className}`, onclick })
}

export function iconKey(name: IconName, key: MessageKey, props: Props) {
  return h('button', { ...props, 'aria-label': t(key), 'data-i18n-aria': key }, icon(name))
}

/** The three things that can be said about fetching a file. */
export function fetchLines(className: string) {
  return {
    loading: worded('p', 'cosmos.doc.loading', { class: className }),
    auth: worded('p', 'media.relogin', { class: className }),
    err: worded('p', 'cosmos.doc.failed', { class: className }),
  }
}

/** Shows these parts of the pane, and no others. */
export function showOnly(pane: HTMLElement, ...parts: (HTMLElement | false)[]): void {
  for (const part of pane.querySelectorAll<HTMLElement>('.live')) part.classList.toggle('live', parts.includes(part))
  for (const part of parts) if (part) part.classList.add('live')
}
