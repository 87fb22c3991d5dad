import { beforeEach, expect, test } from 'vitest'
import { initBubble, textBubble } from './bubble'
import { h } from './dom'
import { appendThinkFold, dropLiveThink, liveThinkFold, resetThinkFolds } from './think-fold'

const log = h('div')
initBubble(log)

const reply = (rid: string, text = 'thought') => ({ r: 'cc', rid, thinking: { text } }) as const
const opened = () => Array.from(log.querySelectorAll('.tk-h'), (head) => head.ariaExpanded === 'true')

beforeEach(() => {
  resetThinkFolds()
  log.replaceChildren()
})

test("thinking is plain text, and only the assistant's, when there is any", () => {
  appendThinkFold(reply('blank', ' \n'))
  appendThinkFold({ ...reply('mine'), r: 'me' })
  appendThinkFold({ r: 'cc', thinking: { text: '**a**', truncated: true } })
  expect(log.textContent).toBe('Thinking›**a**(truncated)')
})

test.each([true, false])('the live fold, open: %s, hands that to the new reply alone', (open) => {
  appendThinkFold(reply('old'))
  liveThinkFold('one')
  if (open) log.querySelector<HTMLElement>('.tk-live .tk-h')?.click()
  log.replaceChildren()
  liveThinkFold('one two')
  expect(opened()).toEqual([open])

  dropLiveThink()
  for (const rid of ['old', 'new', 'newer']) appendThinkFold(reply(rid))
  expect(opened()).toEqual([false, open, false])
})

test('thoughts that are unfolded while they come are followed, and so is their answer', async () => {
  document.body.append(log)
  log.style.cssText = 'block-size: 100px; overflow: auto'
  const isAtEnd = () => log.scrollTop > 0 && log.scrollHeight - log.clientHeight - log.scrollTop < 1
  liveThinkFold('one\n\n'.repeat(90))
  const key = log.querySelector<HTMLElement>('.tk-h')
  key?.focus()
  key?.click()
  liveThinkFold('one\n\n'.repeat(99))
  expect(isAtEnd()).toBe(true)

  dropLiveThink()
  textBubble('cc', 'An answer.\n\n'.repeat(20))
  await expect.poll(isAtEnd).toBe(true)
})
