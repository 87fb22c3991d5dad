import { expect, test, vi } from 'vitest'
import { closeAllSheets, openSheet } from './sheet'

test('two taps that had to wait for one sheet open it once, and its end returns the keyboard', () => {
  const key = document.body.appendChild(document.createElement('button'))
  key.focus()
  const onClose = vi.fn()
  openSheet({ id: 'help', label: 'Help', onClose })
  openSheet({ id: 'help', label: 'Help' })
  expect([document.querySelectorAll('[role=dialog]').length, onClose.mock.calls.length]).toEqual([1, 1])
  closeAllSheets()
  expect([document.querySelector('[role=dialog]'), document.activeElement]).toEqual([null, key])
})
