import { beforeEach, expect, test, vi } from 'vitest'
import { h } from './dom'
import { initNotify, resetNotifyForIdentity, sayLoading, setError, toast } from './notify'

const box = h('div', { hidden: true })
const line = h('div')
const shown = (el: HTMLElement) => (el.classList.contains('show') && !el.hidden ? el.textContent : '')

beforeEach(() => {
  vi.useFakeTimers()
  initNotify(box, line)
  resetNotifyForIdentity()
})

test('a toast lives its own full time, also when it follows a fading one', () => {
  toast('first')
  vi.advanceTimersByTime(2300)
  toast('second')
  vi.advanceTimersByTime(2199)
  expect(shown(box)).toBe('second')
  vi.advanceTimersByTime(221)
  expect(box.hidden).toBe(true)
})

test('the time 0 keeps a toast, but not an error', () => {
  toast('stays', 0)
  setError('goes', 0)
  vi.advanceTimersByTime(4999)
  expect(shown(line)).toBe('goes')
  vi.advanceTimersByTime(60_000)
  expect([shown(box), shown(line)]).toEqual(['stays', ''])
})

test.each(['cdpick', 'askhuman'])('an error behind a .%s is told in front of it', (className) => {
  const cover = h('div', { class: className })
  document.body.append(cover)
  setError('Not sent')
  cover.remove()
  vi.advanceTimersByTime(20)
  expect(shown(box)).toBe('Not sent')
})

test('after the identity reset nothing comes back', () => {
  toast('private')
  setError('private')
  sayLoading()
  resetNotifyForIdentity()
  vi.advanceTimersByTime(400)
  expect([box.className, box.textContent, line.className, line.textContent]).toEqual(['', '', '', ''])
})

test('"Loading…" goes whatever a translator has made of it', () => {
  const loaded = sayLoading()
  vi.advanceTimersByTime(400)
  box.replaceChildren(h('span', null, 'Wird geladen…'))
  loaded()
  vi.advanceTimersByTime(300)
  expect(box.hidden).toBe(true)
})

test('"Loading…" stays for the last that loads, and takes no other words away', () => {
  const [first, second, third] = [sayLoading(), sayLoading(), sayLoading()]
  vi.advanceTimersByTime(400)
  const seen = [first, second, third].map((loaded, at) => {
    if (at === 2) toast('Copied', 0)
    loaded()
    vi.advanceTimersByTime(20)
    return shown(box)
  })
  expect(seen).toEqual(['Loading…', 'Loading…', 'Copied'])
})

test('what neither comes nor fails is given up in words, and coming late takes no other words away', () => {
  const loaded = sayLoading()
  vi.advanceTimersByTime(20_020)
  expect(shown(box)).toBe("Couldn't reach the server")
  loaded()
  vi.advanceTimersByTime(20)
  expect(shown(box)).toBe("Couldn't reach the server")
})
