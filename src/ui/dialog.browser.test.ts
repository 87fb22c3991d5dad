import { expect, test } from 'vitest'
import { holdDialog, leaveDialogs } from './dialog'
import { h } from './dom'

test('what leads away from all dialogs stops at the one in which somebody is writing', () => {
  const field = h('textarea')
  const left: string[] = []
  const letGo = [h('div', {}, field), h('div')].map((el, at) => {
    document.body.append(el)
    return holdDialog(el, () => left.push(`dialog ${at}`))
  })
  field.value = 'Half a'
  leaveDialogs()
  expect(left).toEqual(['dialog 1'])

  field.value = ''
  leaveDialogs()
  expect(left).toEqual(['dialog 1', 'dialog 1', 'dialog 0'])
  for (const step of letGo) step()
})

test('what lies below a dialog is out of reach; what stands above it, and what only speaks, is not', () => {
  const at = (zIndex: number) => Object.assign(h('div'), { style: `position: fixed; z-index: ${zIndex}` })
  const [page, under, sheet, question] = [h('main'), at(60), at(60), at(65)]
  const voice = h('div', { class: 'sr-only', 'aria-live': 'polite' })
  const parts = [page, voice, under, question, sheet]
  document.body.append(...parts)
  const covered = () => parts.filter((part) => part.inert)

  const letGo = [under, sheet].map((el) => holdDialog(el))
  expect(covered()).toEqual([page, under])
  letGo.pop()?.()
  expect(covered()).toEqual([page])
  letGo.pop()?.()
  expect(covered()).toEqual([])
  for (const part of parts) part.remove()
})
