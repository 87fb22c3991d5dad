import { beforeEach, expect, test, vi } from 'vitest'
import {
  bubble,
  holdScroll,
  initBubble,
  mediaGrew,
  pinBottomSoon,
  placeScroll,
  rawTextOf,
  scrollBottom,
  scrollState,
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
  log.style.height = `${VIEW_PX}px`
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

test('a reader at the bottom follows bursts of many screens, frame after frame, and the log stays capped', async () => {
  for (let burst = 0; burst < 8; burst++) {
    say(50)
    await nextFrame()
  }
  await settled()
  expect([belowView(), log.childElementCount, scrollState().up]).toEqual([0, 300, false])
})

test('a reader far up is left alone and told the count, until a line of their own', async () => {
  await scrollTo(100)
  say(300)
  await settled()
  expect([log.scrollTop, log.childElementCount]).toEqual([100, 360])
  expect(scrollState()).toEqual({ up: true, far: true, fresh: 300 })

  say(1, 'me')
  await settled()
  expect([belowView(), scrollState()]).toEqual([0, { up: false, far: false, fresh: 0 }])
  bubble('cc')
  expect(log.childElementCount).toBe(300)
})

test('a held redraw keeps even a reader who is only a little up, and shields them from growing pictures', async () => {
  const top = log.scrollTop - 100
  await scrollTo(top)
  holdScroll(() => {
    log.replaceChildren()
    expect(log.scrollTop).toBe(0)
    say(61)
    pinBottomSoon()
  })
  mediaGrew()
  await settled()
  expect([log.scrollTop, scrollState().fresh]).toEqual([top, 1])

  vi.advanceTimersByTime(2500)
  mediaGrew()
  expect(belowView()).toBe(0)
})

test.each([
  ['scrolls up', () => scrollTo(100)],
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
