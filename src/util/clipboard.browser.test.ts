import { expect, test, vi } from 'vitest'
import { copyText } from './clipboard'

test.each([true, false])('with the clipboard refused, the answer is what the copy command says: %s', async (works) => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('denied'))
  let selected = ''
  vi.spyOn(document, 'execCommand').mockImplementation(() => {
    selected = String(getSelection())
    return works
  })
  expect(await copyText('two\nlines')).toBe(works)
  expect(selected).toBe('two\nlines')
  expect(document.querySelector('textarea')).toBeNull()
})
