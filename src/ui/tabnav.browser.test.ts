import { beforeEach, describe, expect, test, vi } from 'vitest'
import { h } from './dom'
import { initHomeHead } from './homehead'
import { openSheet } from './sheet'
import { initSwipeBack } from './swipe-back'
import { goToChat, goToList, initTabNav, openFromNotification, setTab } from './tabnav'

const { body } = document
const back = h('button', { id: 'backtolist' })
const status = h('p')
const log = h('main', null, 'messages')
const meTab = h('button', { class: 'tabnav-btn', 'data-tab': 'me' })
const [title, state] = [h('h1', null, 'UVRA'), h('p')]
body.append(h('section', { id: 'cosmos-home' }, title, state), h('header', null, back, status), log, meTab)

const onThread = vi.fn()
initTabNav({ onThread })
initSwipeBack({ onBack: goToList })
initHomeHead(title, state, status)

const place = () => (body.dataset.tab === 'me' ? 'me' : body.dataset.screen)

beforeEach(() => {
  vi.useFakeTimers({ now: Date.now() + 1000 })
  dispatchEvent(new Event('blur'))
  body.click()
  document.documentElement.dir = 'ltr'
  onThread.mockReset()
  goToChat()
})

test('the chat tab comes back on the screen it was left on; back leads home', () => {
  meTab.click()
  expect([place(), meTab.getAttribute('aria-selected')]).toEqual(['me', 'true'])
  setTab('no such tab')
  expect(place()).toBe('chat')
  back.click()
  expect([place(), body.dataset.homeIdle]).toEqual(['list', '1'])
})

test.each([
  ['/?b=agent%3Aatlas', ['agent:atlas'], 'chat'],
  ['/', [], 'list'],
  ['http://[', [], 'list'],
])('the notification link %s', (link, threads, screen) => {
  goToList()
  openFromNotification(link)
  expect([onThread.mock.calls.flat(), place()]).toEqual([threads, screen])
})

test('the home title follows the open chat and forgets it at home', async () => {
  body.dataset.assistantName = 'Atlas'
  status.textContent = 'Thinking'
  await Promise.resolve()
  expect([title.textContent, state.textContent]).toEqual(['Atlas', 'Thinking'])
  goToList()
  await Promise.resolve()
  expect([title.textContent, state.textContent, state.className]).toEqual(['UVRA', '', ''])
})

describe('the back swipe', () => {
  const finger = (type: string, clientX: number, clientY = 100, on: Element = log, pointerId = 1) =>
    on.dispatchEvent(new PointerEvent(`pointer${type}`, { clientX, clientY, pointerId, isPrimary: pointerId === 1 }))

  function pull(from = 5, to = innerWidth - 20, on: Element = log) {
    finger('down', from, 100, on)
    finger('move', to, 100, on)
    return () => finger('up', to, 100, on)
  }

  function settle() {
    vi.advanceTimersByTime(400)
    expect([body.dataset.swipe, log.style.transform, document.getElementById('sbshade')]).toEqual([undefined, '', null])
    return place()
  }

  test('follows the finger, goes home on release and eats the one click after it', async () => {
    vi.useRealTimers()
    const lift = pull(5, 205)
    await new Promise(requestAnimationFrame)
    expect(log.style.transform).toBe('translateX(200px)')
    vi.useFakeTimers()
    lift()
    meTab.click()
    expect(settle()).toBe('list')
    meTab.click()
    expect(place()).toBe('me')
  })

  test('starts at the right edge in Arabic', () => {
    document.documentElement.dir = 'rtl'
    pull()()
    expect(settle()).toBe('chat')
    pull(innerWidth - 5, 20)()
    expect(settle()).toBe('list')
  })

  test.each([
    ['turns vertical', () => finger('move', 200, 500)],
    ['gets a second finger', () => finger('down', 200, 200, log, 2)],
    ['is cancelled', () => finger('cancel', 0)],
  ])('springs back when it %s', (_, disturb) => {
    const lift = pull()
    disturb()
    lift()
    expect(settle()).toBe('chat')
  })

  test('does not go back when the window loses the focus during the slide', () => {
    pull()()
    dispatchEvent(new Event('blur'))
    expect(settle()).toBe('chat')
  })

  test('does not start inside the page, on a key, or under a sheet', () => {
    pull(21)()
    pull(5, 300, back)()
    const sheet = openSheet({ label: 'Any' })
    pull()()
    sheet.close()
    expect(settle()).toBe('chat')
  })
})
