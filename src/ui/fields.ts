/** The parts of a form. Their texts carry their keys, for a change of language. */

import './fields.css'
import { type MessageKey, t } from '@/i18n'
import { h, type Props, VERBATIM } from './dom'

/** Where no label stands over it, the placeholder is its name too. */
export function textField(placeholder: MessageKey, props: Props): HTMLInputElement {
  const hinted = { placeholder: t(placeholder), 'data-i18n-ph': placeholder }
  return h('input', { ...VERBATIM, class: 'field', ...hinted, ...props })
}

/** For a key or a token. It is no password of this site, so the browser is not to offer one. */
export function secretField(placeholder: MessageKey, props: Props): HTMLInputElement {
  return textField(placeholder, { type: 'password', autocomplete: 'new-password', ...props })
}

export function labelled(label: MessageKey, control: HTMLElement): HTMLElement {
  return h('label', { class: 'labelled' }, h('span', { 'data-i18n': label }, t(label)), control)
}
