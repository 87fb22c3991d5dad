/** The lines of the own-key form, which say how things stand and are read out when that changes. */

import { t } from '@/i18n'
import { connAccepted } from '@/net/conn-epoch'
import type { ByoLine } from './byo-connect'
import { h, setAttr, setText } from './dom'

export function lineEl(id: string): HTMLElement {
  return h('p', { id, class: 'byoline', role: 'status' })
}

export function showLine(el: HTMLElement, { kind, tone, pre = '', key, params, post = '' }: ByoLine): void {
  // What was asked without a line has not been sent yet.
  const words = kind === 'sending' && !connAccepted() ? 'outbox.waiting' : key
  setText(el, pre + (words ? t(words, params) : '') + post)
  setAttr(el, 'class', tone ? `byoline ${tone}` : 'byoline')
  setAttr(el, 'data-kind', kind)
}
