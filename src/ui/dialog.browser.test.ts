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
