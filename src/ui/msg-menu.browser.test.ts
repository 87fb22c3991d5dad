import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { bubble, initBubble, textBubble } from './bubble'
import { copyAsWords } from './copy-selection'
import { h } from './dom'
import { closeMsgMenu, initMsgMenu, registerMsgMenuItem } from './msg-menu'
import { watchMsgKeys } from './msg-menu/keys'
import './base.css'
import './msg-menu.css'
import './msg-menu/row'

const log = h('div', { tabindex: 0, style: 'position: fixed; inset: 40px 0 auto; height: 400px; overflow: auto' })
document.body.append(log)
initBubble(log)
initMsgMenu(log)
watchMsgKeys(log)
copyAsWords(log)

const menu = () => document.querySelector<HTMLElement>('.msgmenu')
const offered = () => [...document.querySelectorAll<HTMLElement>('.mm-item')].map((key) => key.dataset.mm)
const opened = () => expect.poll(menu).not.toBeNull()

function finger(type: string, on: Element, init: PointerEventInit = {}): void {
  on.dispatchEvent(
    new PointerEvent(type, { bubbles: true, pointerType: 'touch', pointerId: 1, isPrimary: true, ...init }),
  )
}

/** Presses for `ms`, and waits for whatever that set off. */
async function hold(on: Element, ms = 450, meanwhile = () => {}): Promise<void> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  finger('pointerdown', on, { clientY: 200 })
  meanwhile()
  vi.advanceTimersByTime(ms)
  vi.useRealTimers()
  await import('./msg-menu/row')
  await new Promise(requestAnimationFrame)
}

/** Whether the lift reached `on` as a tap. */
function lift(on: HTMLElement): boolean {
  const tapped = vi.fn()
  on.onclick = tapped
  finger('pointerup', on)
  on.click()
  return tapped.mock.calls.length > 0
}

beforeEach(() => log.replaceChildren())
afterEach(closeMsgMenu)

test('a long press opens the menu; neither its lift nor the tap that closes it acts as a tap', async () => {
  const message = textBubble('cc', 'hello')
  await hold(message)
  expect([offered(), lift(message)]).toEqual([['copy', 'select'], false])
  await hold(message)
  expect([menu(), lift(message)]).toEqual([null, false])
  await hold(message, 449)
  expect([menu(), lift(message)]).toEqual([null, true])
})

test.for<[string, (on: Element) => void]>([
  ['moves', (on) => finger('pointermove', on, { clientX: 8, clientY: 208 })],
  ['gets a second finger', (on) => finger('pointerdown', on, { pointerId: 2, isPrimary: false })],
  ['scrolls the log', () => log.dispatchEvent(new Event('scroll'))],
  ['loses its bubble to a redraw', (on) => on.remove()],
])('a press that %s opens nothing', async ([, disturb]) => {
  const message = textBubble('cc', 'hello')
  await hold(message, 450, () => disturb(message))
  expect(menu()).toBeNull()
})

test('the menu closes when its message scrolls away, not when the log scrolls to keep it in place', async () => {
  const message = textBubble('cc', 'hello')
  const spacer = (height: number) => h('div', { style: `height: ${height}px` })
  async function scrollTo(top: number): Promise<void> {
    log.scrollTop = top
    await new Promise((scrolled) => log.addEventListener('scroll', scrolled, { once: true }))
  }
  await hold(message)
  lift(message)
  log.append(spacer(1000))
  log.prepend(spacer(300))
  await scrollTo(300)
  expect(menu()).not.toBeNull()
  await scrollTo(310)
  expect(menu()).toBeNull()
})

test('a press with nothing to offer stays a tap', async () => {
  const picture = bubble('cc').appendChild(h('img', { class: 'media' }))
  await hold(picture)
  expect([menu(), lift(picture)]).toEqual([null, true])
})

test.for([
  ['above a bubble that has room', 150, 40, 'bottom', 40 + 150 - 8],
  ['below one at the top', 0, 40, 'top', 40 + 40 + 8],
  ['above the finger in one that fills the log', 0, 400, 'bottom', 200 - 24],
] as const)('the menu stands %s', async ([, top, height, edge, at]) => {
  const message = textBubble('cc', 'hello')
  message.style.cssText = `margin-top: ${top}px; height: ${height}px`
  await hold(message)
  expect(menu()?.getBoundingClientRect()[edge]).toBeCloseTo(at, 0)
  lift(message)
})

test('the keyboard reaches any message and its actions, and comes back to it', async () => {
  const first = textBubble('cc', 'a **bold** word')
  textBubble('me', 'thanks')
  await userEvent.keyboard('{Shift}')
  log.focus()
  await userEvent.keyboard('{ArrowUp}{Enter}')
  await opened()
  await userEvent.keyboard('{ArrowRight}{Enter}')
  await expect.poll(() => document.querySelector('.msgsel-text strong')?.textContent).toBe('bold')
  await userEvent.keyboard('{Escape}')
  expect([document.querySelector('.cdpick'), document.activeElement]).toEqual([null, first])
})

const copied = (within: HTMLElement) => {
  const clipboardData = new DataTransfer()
  within.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
  return clipboardData
}

test('what is selected is copied as words, without our keys', () => {
  const message = textBubble('cc', 'Run `npm test`.\n\n```sh\nnpm ci\n```')
  getSelection()?.selectAllChildren(message)
  const html = copied(message).getData('text/html')
  expect([html.includes('npm ci'), html.includes('button')]).toEqual([true, false])
  expect(copied(message).getData('text/plain')).toContain('Run npm test.')
})

test.for([
  ['a table', '| a | b |\n|---|---|\n| 1 | 2 |', 'table', 'TABLE THEAD TR TH TH TBODY TR TD TD'],
  ['rows of a table', '| a | b |\n|---|---|\n| 1 | 2 |\n| 3 | 4 |', 'tbody', 'TABLE TBODY TR TD TD TR TD TD'],
  ['a cell', '| a | b |\n|---|---|\n| 1 | 2 |', 'td span', ''],
  ['lines of code', '```\nif x:\n  y()\n```', 'code', 'PRE'],
  ['a line of code', '```\nnpm ci\n```', 'code', ''],
  ['items of a list', '1. one\n2. two', 'ol', 'OL LI LI'],
  ['an item', '1. one\n2. two', 'li', ''],
  ['an answer', '# Title\nFirst.\n\nSecond.', '.bubble', 'H3 P P'],
] as const)('where it is pasted, %s keeps its form', ([, markdown, selector, form]) => {
  const message = textBubble('cc', markdown)
  getSelection()?.selectAllChildren(log.querySelector(selector) ?? log)
  const pasted = new DOMParser().parseFromString(copied(message).getData('text/html'), 'text/html').body
  const names = Array.from(pasted.querySelectorAll(':not(span)'), ({ tagName }) => tagName)
  expect(names.join(' ')).toBe(form)
})

test('the unseen words of a page are seen where they are pasted', () => {
  const page = h('div', null, h('span', { style: 'color: transparent; font-size: 9px' }, 'Total'))
  log.append(page)
  getSelection()?.selectAllChildren(page)
  expect(copied(page).getData('text/html')).toBe('<span>Total</span>')
  page.remove()
})

test('"select all" means the conversation, not the page around it', async () => {
  const header = h('header', null, 'Atlas')
  log.before(header)
  textBubble('cc', 'One.')
  textBubble('me', 'Two.')
  log.focus()
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(String(getSelection())).toMatch(/^One\.\s+Two\.$/)
  header.remove()
})

test('the lines of what one wrote oneself stay lines where they are pasted', () => {
  const message = textBubble('me', 'Dear Ann,\nyes.')
  getSelection()?.selectAllChildren(message)
  expect(copied(message).getData('text/html')).toBe('Dear Ann,<br>yes.')
})

test('an item takes the place it asks for', async () => {
  const item = { id: 'extra', label: 'hist.quote', icon: 'x', run() {} } as const
  registerMsgMenuItem({ ...item, when: () => true })
  registerMsgMenuItem({ ...item, when: ({ side }) => side === 'me' }, { before: 'select' })
  await userEvent.click(textBubble('me', 'mine'), { button: 'right' })
  await opened()
  expect(offered()).toEqual(['copy', 'extra', 'select'])
})
