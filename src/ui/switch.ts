/** An on-off switch. It never moves by itself: `setSwitch` shows what is true. */

import { h, type Props, setAttr } from './dom'
import './switch.css'

export function switchKey(props: Props): HTMLButtonElement {
  return h('button', { ...props, type: 'button', class: 'spksw', role: 'switch' }, h('i', { class: 'spksw-dot' }))
}

export function setSwitch(key: HTMLElement, on: boolean, label: string): void {
  setAttr(key, 'aria-checked', String(on))
  setAttr(key, 'aria-label', label)
}
