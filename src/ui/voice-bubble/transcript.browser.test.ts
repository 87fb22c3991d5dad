import { expect, test } from 'vitest'
import { initBubble } from '../bubble'
import { h } from '../dom'
import { createTranscript } from './transcript'

test('a tap unfolds the words; using a link or selecting some of them does not fold them again', () => {
  const log = document.body.appendChild(h('div'))
  initBubble(log)
  const bar = h('div')
  const bubble = log.appendChild(h('div', null, bar))
  createTranscript(bubble, bar, true).setText('See `x` and more')
  const words = bubble.lastElementChild
  if (!(words instanceof HTMLElement)) throw new Error('No transcript')

  words.click()
  words.querySelector('button')?.click()
  getSelection()?.selectAllChildren(words)
  words.click()
  expect(words.className).toContain('open')
  getSelection()?.removeAllRanges()
  words.click()
  expect(words.className).not.toContain('open')
})
