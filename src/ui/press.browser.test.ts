import { expect, test } from 'vitest'
import { h } from './dom'
import { initPressFeedback } from './press'

const label = h('span', null, 'Send')
const button = h('button', null, label)
const other = h('button', null, 'Other')
const quiet = h('button', { 'data-nopress': true })
document.body.append(button, other, quiet)
initPressFeedback()

const pointer = (type: string, on: Element, init?: PointerEventInit) => on.dispatchEvent(new PointerEvent(type, init))
const pressed = () => [...document.querySelectorAll('.ew-pressed')]

test.each([
  ['lifting the finger', () => pointer('pointerup', label)],
  ['sliding onto another key', () => pointer('pointermove', other)],
  ['a scroll anywhere', () => other.dispatchEvent(new Event('scroll'))],
  ['leaving the window', () => window.dispatchEvent(new Event('blur'))],
])('a press marks the key around the finger until %s', (_, end) => {
  pointer('pointerdown', label)
  pointer('pointermove', button)
  expect(pressed()).toEqual([button])
  end()
  expect(pressed()).toEqual([])
})

test('a right click and an opted-out key mark nothing', () => {
  pointer('pointerdown', label, { pointerType: 'mouse', button: 2 })
  pointer('pointerdown', quiet)
  expect(pressed()).toEqual([])
})
