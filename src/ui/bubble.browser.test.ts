import { beforeEach, expect, test, vi } from 'vitest'
import {
  bubble,
  holdScroll,
  initBubble,
  pinBottomSoon,
  placeScroll,
  rawTextOf,
  scrollBottom,
  scrollBottomIfPinned,
  scrollState,
  stamp,
  textBubble,
} from './bubble'
import { h } from './dom'

const VIEW_PX = 200
const log = h('div', { style: 'overflow: auto; overflow-anchor: none; line-height: 20px' })
initBubble(log)

const nextFrame = () => new Promise(requestAnimationFrame)
const belowView = () => log.scrollHeight - log.scrollTop - log.clientHeight

async function settled(): Promise<void> {
  await nextFrame()
  await nextFrame()
}

function say(count: number, side = 'cc'): void {
  for (let i = 0; i < count; i++) textBubble(side, 'a line')
}

async function scrollTo(top: number): Promise<void> {
  log.scrollTop = top
  await settled()
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  Object.assign(log.style, { height: `${VIEW_PX}px`, width: '', marginTop: '' })
  log.replaceChildren()
  document.body.append(log)
  say(60)
  scrollBottom()
  await settled()
})

test('only the assistant writes Markdown, and the text as written is kept', () => {
  const reply = textBubble('cc', '**a**')
  expect([reply.textContent, rawTextOf(reply)]).toEqual(['a', '**a**'])
  expect(textBubble('me', '**a**').textContent).toBe('**a**')
})

test('who comes back to an open chat on another day, or in another time zone, reads the right times', () => {
  const comeBack = () => document.dispatchEvent(new Event('visibilitychange'))
  vi.setSystemTime(new Date(2026, 4, 3, 23, 50))
  comeBack()
  const time = stamp('cc', Date.now())
  expect(time.textContent).toBe('23:50')
  vi.setSystemTime(new Date(2026, 4, 4, 8))
  comeBack()
  expect(time.textContent).toBe('Yesterday 23:50')

  vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValue(-1)
  vi.spyOn(Date.prototype, 'getHours').mockReturnValue(22)
  comeBack()
  expect(time.textContent).toBe('Yesterday 22:50')
})

test('a reader at the bottom follows bursts of many screens, frame after frame, and the log stays capped', async () => {
  for (let burst = 0; burst < 8; burst++) {
    say(50)
    await nextFrame()
  }
  await settled()
  expect([belowView(), log.childElementCount, scrollState().up]).toEqual([0, 300, false])
})

test.each([60, 900])('a reader %i px up is left alone and told the count, until a line of their own', async (px) => {
  const top = log.scrollTop - px
  await scrollTo(top)
  say(300)
  scrollBottomIfPinned()
  await settled()
  expect([log.scrollTop, log.childElementCount]).toEqual([top, 360])
  expect(scrollState()).toEqual({ up: true, fresh: 300 })

  say(1, 'me')
  await settled()
  expect([belowView(), scrollState()]).toEqual([0, { up: false, fresh: 0 }])
  bubble('cc')
  expect(log.childElementCount).toBe(300)
})

const turnWheel = (up: number) => log.dispatchEvent(new WheelEvent('wheel', { deltaY: -up }))

const pressMouse = () => log.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'mouse' }))

function moveFinger(down: number, type = 'touchmove'): void {
  const touches = [new Touch({ identifier: 0, target: log, clientY: 100 + down })]
  log.dispatchEvent(new TouchEvent(type, { touches }))
}

test.each([
  ['a wheel', () => turnWheel(12)],
  ['a finger', (step: number) => moveFinger(12 * step)],
  ['the scroll bar', (step: number) => step === 1 && pressMouse()],
])('in small steps of %s, too, a reader gets away from a reply that is being written', async (_, move) => {
  moveFinger(0, 'touchstart')
  for (let step = 1; step <= 6; step++) {
    vi.advanceTimersByTime(250)
    move(step)
    await scrollTo(log.scrollTop - 12)
    scrollBottomIfPinned()
    if (scrollState().up) break
    // What is at work there shrinks and grows.
    log.lastElementChild?.remove()
    await settled()
    say(1)
    await settled()
  }
  expect([scrollState().up, belowView() > 0]).toEqual([true, true])
  dispatchEvent(new PointerEvent('pointerup'))
  await scrollTo(log.scrollHeight)
  expect(scrollState().up).toBe(false)
})

test.each([
  ['wheel', (step: number) => turnWheel(step % 2 ? 12 : -12)],
  ['finger', (step: number) => moveFinger(step % 2 ? 12 : 0)],
])('a %s that only trembles at the bottom makes no reader', async (_, move) => {
  moveFinger(0, 'touchstart')
  for (let step = 1; step <= 16; step++) {
    move(step)
    if (step % 2) await scrollTo(log.scrollTop - 12)
    scrollBottomIfPinned()
  }
  expect([scrollState().up, belowView()]).toEqual([false, 0])
})

test('a reader at the bottom stays one while what is at work there shrinks and grows', async () => {
  vi.advanceTimersByTime(1000)
  for (let step = 0; step < 6; step++) {
    log.lastElementChild?.remove()
    expect(belowView()).toBe(0)
    log.append(h('div', { style: 'height: 16px' }))
    await settled()
    expect(scrollState().up).toBe(false)
    scrollBottomIfPinned()
  }
})

test('a held redraw keeps the reader in place and counts only what it adds', async () => {
  const top = log.scrollTop - 100
  await scrollTo(top)
  holdScroll(() => {
    log.replaceChildren()
    expect(log.scrollTop).toBe(0)
    say(61)
    pinBottomSoon()
  })
  await settled()
  expect([log.scrollTop, scrollState().fresh]).toEqual([top, 1])
})

test.each([
  ['scrolls up', () => scrollTo(100)],
  ['has scrolled up, and the event is still on its way', () => log.scrollTo(0, 100)],
  ['jumps to an old message', () => placeScroll(vi.fn(), () => log.scrollTo(0, 100), true)],
])('the late pins after opening a thread let go when the reader %s', async (_how, move) => {
  pinBottomSoon()
  await settled()
  await move()
  vi.advanceTimersByTime(1200)
  await settled()
  expect(log.scrollTop).toBe(100)
})

test('when the keyboard takes room, the bottom stays the bottom and a reader stays put', async () => {
  log.style.height = '100px'
  await settled()
  expect(belowView()).toBe(0)

  await scrollTo(100)
  log.style.height = '50px'
  await settled()
  expect(log.scrollTop).toBe(100)
})

test.each<[string, (read: Element) => unknown]>([
  ['rows above grow', (read) => Object.assign(read.previousElementSibling ?? {}, { style: 'height: 90px' })],
  ['rows above go', (read) => read.previousElementSibling?.remove()],
  ['rows above go, and the end comes into view', () => log.replaceChildren(...[...log.children].slice(5, 31))],
  ['a line comes above the log', () => Object.assign(log.style, { height: `${VIEW_PX - 30}px`, marginTop: '30px' })],
  ['a row comes in between what is in view', (read) => read.before(h('div', { style: 'height: 70px' }, 'New'))],
  [
    'they are drawn anew, and rows above them too',
    (read) => read.replaceWith(h('p', null, 'New'), read.cloneNode(true)),
  ],
  ['they scroll on in the same moment', (read) => [read.before(h('p', null, 'New')), log.scrollBy(0, 10)]],
])('a line that is being read keeps its place when %s', async (how, change) => {
  const read = log.children[23]
  if (!read) throw new Error('The log is too short')
  read.textContent = 'What is being read'
  await scrollTo(400)
  const top = read.getBoundingClientRect().top
  change(read)
  await settled()
  const now = [...log.children].find(({ textContent }) => textContent === 'What is being read')
  expect(now?.getBoundingClientRect().top).toBe(how.startsWith('they scroll') ? top - 10 : top)
})

test('on a phone that is turned, the line that was being read is still in view', async () => {
  await scrollTo(400)
  const read = log.children[23]
  Object.assign(log.style, { height: '60px', width: '300px' })
  await settled()
  const [line, view] = [read, log].map((el) => el?.getBoundingClientRect())
  expect(line && view && line.top >= view.top && line.bottom <= view.bottom).toBe(true)
})

test('a key above the middle stays under the finger that unfolds something with it', async () => {
  await scrollTo(400)
  const edge = log.getBoundingClientRect().top
  const above = [...log.children].find((el) => el.getBoundingClientRect().top > edge)
  const key = h('button', { onclick: () => key.after(h('div', { style: 'height: 90px' })) }, 'More')
  above?.append(key)
  await settled()
  const { top } = key.getBoundingClientRect()
  key.click()
  await settled()
  expect(key.getBoundingClientRect().top).toBe(top)
})
