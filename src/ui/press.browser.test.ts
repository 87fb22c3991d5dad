import { expect, test, vi } from 'vitest'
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

const sheet = h('div', { class: 'cdpick' })

test.each([
  ['opened', quiet, () => quiet.toggleAttribute('inert', true)],
  ['uncovered', sheet, () => sheet.remove()],
])('the second half of a double tap does not reach what the first has %s, a tap after it does', (_, first, act) => {
  const answer = vi.fn()
  const key = h('button', { onclick: answer })
  document.body.append(first, key)
  const tap = (on: Element, detail: number) => on.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }))
  first.onclick = act
  tap(first, 1)
  tap(key, 2)
  expect(answer).not.toHaveBeenCalled()
  tap(key, 1)
  tap(key, 2)
  expect(answer).toHaveBeenCalledTimes(2)
})
