import { beforeEach, expect, test, vi } from 'vitest'
import type { Down } from '@/wire/types'
import { initBubble } from './bubble'
import { h } from './dom'
import { createMsgFate, type MsgFate } from './msg-fate'

const onAction = vi.fn(() => true)
let log: HTMLElement
let MF: MsgFate
let open: string

beforeEach(() => {
  open = 'assistant'
  onAction.mockReset()
  log = document.body.appendChild(h('div'))
  initBubble(log)
  MF = createMsgFate({ logEl: log, onScreen: (thread) => thread === open, onAction })
})

const draw = (text: string) => log.appendChild(h('div', { class: 'bubble me' }, text))
const marks = () => Array.from(log.children, (el) => el.querySelector('.mf-say, .qmark')?.textContent ?? '')
const keys = (el: Element) => Array.from(el.querySelectorAll('button:enabled'), (key) => key.textContent)
const press = (el: Element, op: string) => el.querySelector<HTMLElement>(`[data-op=${op}]`)?.click()
const read = (cmid: string) => MF.frame({ type: 'turn_input_read', brain: open, cmid, at: 0 }, 0)

function send(cmid: string, text = cmid): HTMLElement {
  const bubble = draw(text)
  MF.track(cmid, bubble, open, text)
  return bubble
}

function queue(cmid: string, text = cmid, why?: Down<'turn_queued'>['why']): HTMLElement {
  const bubble = send(cmid, text)
  MF.frame({ type: 'turn_queued', brain: open, cmid, position: 1, at: 0, why }, 0)
  return bubble
}

test('marks find their bubbles after a redraw, the newer of two equal sentences the lower one', () => {
  queue('a', 'same', 'behind')
  queue('b', 'same')
  log.replaceChildren()
  for (const text of ['same', 'same', 'other', 'same']) draw(text)
  MF.remount()
  MF.remount()
  expect(marks()).toEqual(['', 'Queued · Another message is waiting ahead of it', '', 'Queued'])
})

test('a line that falls out of the ledger stops saying that it is queued', () => {
  for (let n = 0; n <= 40; n++) queue(`line ${n}`)
  expect(marks().slice(0, 2)).toEqual(['', 'Queued'])
})

test.each([
  ['assistant', ['Answered together', 'Answered together', '', '']],
  ['agent:x', ['', '', '', '']],
])('when %s comes to rest its lines read %j', (thread, expected) => {
  open = thread
  send('lead')
  MF.started('lead')
  send('rider')
  read('rider')
  queue('left over')
  MF.ended(thread)
  send('too late')
  read('too late')
  MF.settle(thread)
  expect(marks()).toEqual(expected)
})

test('a dropped line takes the marks away, and a line that is registered again finds its bubble', () => {
  queue('a')
  MF.reset()
  expect(marks()).toEqual([''])
  MF.track('a', undefined, open, 'a')
  MF.frame({ type: 'turn_queued', brain: open, cmid: 'a', position: 1, at: 0 }, 0)
  expect(marks()).toEqual(['Queued'])
})

test("another device's merge does not speak for our own waiting lines", () => {
  const merged = { type: 'turn_merged_into_running', brain: open, n: 5, at: 0 } as const
  expect(MF.frame(merged, 3)).toEqual({ count: 0, text: { key: 'queue.merged' } })
  queue('a')
  expect(MF.frame(merged, 3)).toEqual({ count: 1 })
})

test('a reader at the bottom sees the keys of a mark that comes late', async () => {
  log.style.cssText = 'height: 40px; overflow: auto'
  for (const line of ['a', 'b', 'c']) send(line)
  await expect.poll(() => log.scrollTop).toBeGreaterThan(0)
  MF.frame({ type: 'turn_queued', brain: open, cmid: 'c', position: 1, at: 0 }, 0)
  await expect.poll(() => log.scrollHeight - log.scrollTop - log.clientHeight).toBeLessThan(1)
})

test('only what can work is offered', () => {
  expect(keys(queue('a', 'a', 'timeout'))).toEqual([])
  const withFile = queue('b')
  withFile.append(h('a', { class: 'filechip' }))
  MF.frame({ type: 'turn_queued', brain: open, cmid: 'b', position: 1, at: 0 }, 0)
  expect(keys(withFile)).toEqual(['Recall', 'Send now'])
})

test('a recall shows only when the cloud confirms it, and the keyboard keeps its place', () => {
  const bubble = queue('a')
  bubble.querySelector('button')?.focus()
  press(bubble, 'recall')
  expect([keys(bubble), document.activeElement]).toEqual([[], bubble])
  expect(MF.result({ op: 'recall', cmid: 'a', ok: false, reason: 'handed' }, 2)).toEqual({
    count: 2,
    text: 'This message is no longer queued',
  })

  onAction.mockReturnValueOnce(false)
  press(bubble, 'recall')
  expect(keys(bubble)).toHaveLength(3)

  press(bubble, 'recall')
  expect(MF.result({ op: 'recall', cmid: 'a', ok: true }, 2).count).toBe(1)
  expect(marks()).toEqual(['Recalled'])
})

test('one line is edited at a time, in its own thread, and not again while the edit is on its way', () => {
  const [a, b] = [queue('a'), queue('b')]
  b.prepend(h('div', { class: 'qblk' }, '> '))
  press(a, 'edit')
  press(b, 'edit')
  expect([marks(), MF.editing()?.cmid]).toEqual([['Queued', 'Editing'], 'b'])

  open = 'agent:x'
  expect(MF.editing()).toBeUndefined()
  open = 'assistant'

  MF.sendingEdit('b', 'better')
  expect(MF.editing()).toBeUndefined()
  expect(b.textContent).toMatch(/^> bEditing/)
  // As a browser's translator does.
  b.childNodes[1]?.replaceWith(Object.assign(document.createElement('font'), { textContent: 'be' }))
  MF.result({ op: 'edit', cmid: 'b', ok: true }, 2)
  expect(b.textContent).toMatch(/^> betterEditedQueued/)
})
