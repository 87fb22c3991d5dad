import { beforeEach, expect, test, vi } from 'vitest'
import {
  cancelEditInComposer,
  editInComposer,
  initComposer,
  resetComposer,
  returnToComposer,
  takeFromComposer,
} from './composer'
import { h } from './dom'

const queued = (text: string) => ({ cmid: text, brain: 'assistant', text })
const onSend = vi.fn()
const enterIsTaken = vi.fn(() => false)
const ta = h('textarea')
initComposer({ ta, sendBtn: h('button'), onSend, enterIsTaken })

beforeEach(() => {
  vi.resetAllMocks()
  document.body.append(ta)
  resetComposer()
})

test.each([
  [{}, false, 1],
  [{ shiftKey: true }, false, 0],
  [{ isComposing: true }, false, 0],
  [{ keyCode: 229 }, false, 0],
  [{ repeat: true }, false, 0],
  [{}, true, 0],
])('Enter with %j, menu open: %s, sends %i', (how, menuOpen, sends) => {
  enterIsTaken.mockReturnValue(menuOpen)
  ta.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ...how }))
  expect(onSend).toHaveBeenCalledTimes(sends)
})

test.each([{ hidden: true }, { inert: true }])('Enter sends nothing from a field that is %j', (how) => {
  const cover = h('div', how, ta)
  document.body.append(cover)
  ta.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  expect(onSend).not.toHaveBeenCalled()
})

test('when a page comes back, the reset of its field takes no words, and brings none to the next person', () => {
  const form = document.body.appendChild(h('form', null, ta))
  ta.value = 'For my eyes'
  dispatchEvent(new Event('pagehide'))
  returnToComposer('A caption', 'assistant')
  form.reset()
  expect(ta.value).toBe('A caption\nFor my eyes')
  resetComposer()
  form.reset()
  expect(ta.value).toBe('')
})

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_1 like Mac OS X)'
const MAC = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)'

test.each([
  [IPHONE, 5, 'Done. ', 1],
  [IPHONE, 5, '', 1],
  [IPHONE, 5, 'One\n', 1],
  [IPHONE, 5, 'Dear Ann,', 0],
  [MAC, 5, 'Done. ', 1],
  [MAC, 0, 'Done. ', 0],
])('%s, with %i touch points, takes Shift and Enter behind %j for "send" %i times', (ua, touchPoints, text, sends) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(ua)
  vi.spyOn(navigator, 'maxTouchPoints', 'get').mockReturnValue(touchPoints)
  ta.value = text
  ta.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', shiftKey: true }))
  expect(onSend).toHaveBeenCalledTimes(sends)
})

test('what is typed during a send stays, and words that come back stand in front of it', () => {
  ta.value = 'newer'
  takeFromComposer('sent')
  returnToComposer('refused', 'assistant')
  expect(ta.value).toBe('refused\nnewer')
})

test('a line that has left goes from behind the words that came back meanwhile', () => {
  ta.value = 'sent'
  returnToComposer('refused', 'assistant')
  takeFromComposer('sent')
  expect(ta.value).toBe('refused')
})

test.each([
  ['queued', 'draft'],
  ['', 'draft'],
  ['changed', 'draft\nchanged'],
])('an edit that is given up with %j in the field leaves %j', (typed, left) => {
  ta.value = 'draft'
  editInComposer(queued('queued'))
  ta.value = typed
  cancelEditInComposer()
  expect(ta.value).toBe(left)
})

test('a draft waits while queued lines are edited, but not for the next person', () => {
  ta.value = 'draft'
  editInComposer(queued('first'))
  editInComposer(queued('second'))
  takeFromComposer('second')
  expect(ta.value).toBe('draft')

  editInComposer(queued('first'))
  resetComposer()
  takeFromComposer('')
  expect(ta.value).toBe('')
})
