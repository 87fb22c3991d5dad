import { afterEach, beforeEach, expect, test } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import type { HistEntry } from '@/util/hist-entry'
import { initBubble, placeScroll, textBubble } from './bubble'
import { h } from './dom'
import { appendToLog, emptyLog, leave, markStale, type Place, patchLog, reside } from './log-patch'

const log = h('div', { style: 'height: 100px; overflow: auto; overflow-anchor: none' })
initBubble(log)

const entry = (text: string, ts: number, seq?: number): HistEntry => ({ r: 'me', text, ts, seq })
const [A, B, C] = [entry('a', 10, 1), entry('b', 20, 2), entry('c', 30)]
const itemOf = (one: HistEntry) => ({ entry: one, sig: 'same', stamp: '' })
const draw = ({ text }: HistEntry) => [textBubble('me', text)]
const patch = (...entries: HistEntry[]) => patchLog([], entries.map(itemOf), { draw, restamp() {} })
const painted = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
const shown = () => Array.from(log.children, (node) => node.textContent).join(' ')
let living: Element[] = []

function resident(name: string, place: Place | 'here', thread?: string): HTMLElement {
  const el = h('button', { style: 'display: block' }, name)
  living.push(el)
  reside(el, place, thread)
  return el
}

beforeEach(() => {
  document.body.append(log)
  setActiveBrain('assistant')
  emptyLog()
})
afterEach(() => {
  living.forEach(leave)
  living = []
})

test.each<[Place | 'here', string, string]>([
  [{ end: 'work' }, 'a b R', 'a b c R'],
  ['last', 'a b R', 'a b c R'],
  ['here', 'a b R', 'a b R c'],
  [{ after: A }, 'a R b', 'a R b c'],
  [{ after: entry('gone', 0) }, 'a b R', 'a b c R'],
  [{ at: 15 }, 'a R b', 'a R b c'],
  [{ sentAt: 15 }, 'a b R', 'a b R c'],
])('a resident at %j stands in its place, and keeps the focus through redraws', (place, first, then) => {
  patch(A, B)
  const el = resident('R', place)
  el.focus()
  expect(shown()).toBe(first)
  patch(A, B, C)
  markStale(() => true)
  patch(A, B, C)
  expect([shown(), document.activeElement]).toEqual([then, el])
})

test('the lines at the end keep their order, and a live entry lands above them', () => {
  patch(A)
  for (const end of ['compacting', 'narration', 'work', 'thinking'] as const) resident(end, { end })
  resident('card', 'last')
  appendToLog(itemOf(B), () => draw(B))
  expect(shown()).toBe('a b card thinking narration work compacting')
})

test('a resident whose entry has left the log does not hop over each live entry', () => {
  patch(A)
  resident('R', 'here')
  patch(B)
  appendToLog(itemOf(C), () => draw(C))
  expect(shown()).toBe('b c R')
})

test("a thread's resident shows in that thread alone", () => {
  resident('R', 'last', 'agent:x')
  expect(shown()).toBe('')
  setActiveBrain('agent:x')
  patch(A)
  expect(shown()).toBe('a R')
  setActiveBrain('assistant')
  patch(B)
  expect(shown()).toBe('b')
})

test("a resident that becomes an entry's bubble never leaves the page", () => {
  patch(A)
  const el = resident('voice', 'here')
  el.focus()
  appendToLog(itemOf(B), () => [textBubble('cc', 'fold'), el, textBubble('cc', 'time')])
  leave(el)
  patch(A, B, C)
  expect([shown(), document.activeElement]).toEqual(['a fold voice time c', el])
})

test('a resident that comes and goes above a reader does not move them', async () => {
  patch(A, ...Array.from({ length: 30 }, (_, n) => entry(`line ${n}`, 20)))
  const scrollUp = () => log.scrollTo(0, 200)
  placeScroll(() => {}, scrollUp, true)
  const read = log.children[15]
  const top = read?.getBoundingClientRect().top
  const el = resident('R', { after: A })
  await painted()
  expect(read?.getBoundingClientRect().top).toBe(top)
  leave(el)
  await painted()
  expect(read?.getBoundingClientRect().top).toBe(top)
})
