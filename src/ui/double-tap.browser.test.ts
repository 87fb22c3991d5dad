/*
 * Checks which clicks get through to the keys once `endDoubleTaps` listens on the document.
 * `tapAt` fires a press and its click by hand and stamps them from `clock`, so pauses are exact
 * however slowly the test runs; the last two tests use `userEvent`, as labels, selection and focus
 * matter there. The listeners remember the latest press from test to test, so `clock` is not set
 * back, and a row of taps begins with a pause of 1000 ms to count as new.
 */
import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { h } from './dom'
import { endDoubleTaps } from './double-tap'

const PRESS_MS = 50

let heard: string[]
let clock = 0

const key = (name: string) => h('button', { onclick: () => void heard.push(name) }, name)

endDoubleTaps()
beforeEach(() => {
  heard = []
  document.body.replaceChildren()
})

/** A finger's click: its `detail` stays 1, and old iPhones say that it is a mouse's. A mouse counts its clicks. */
function tapAt(x: number, y: number, pauseMs: number, mouseClicks = 0): void {
  // Looked up anew for each tap: once a key has gone, the next tap meets what lies there now.
  const target = document.elementFromPoint(x, y) ?? document.body
  const fire = (type: string, ms: number, pointerType: string) => {
    clock += ms
    const init = {
      bubbles: true,
      cancelable: true,
      isPrimary: true,
      clientX: x,
      clientY: y,
      detail: mouseClicks || 1,
      pointerType,
    }
    const event = new PointerEvent(type, init)
    // An event's `timeStamp` cannot be assigned, but a property on the event itself hides it.
    Object.defineProperty(event, 'timeStamp', { value: clock })
    target.dispatchEvent(event)
  }
  const pointer = mouseClicks ? 'mouse' : 'touch'
  fire('pointerdown', pauseMs, pointer)
  fire('pointerup', PRESS_MS, pointer)
  fire('click', 0, 'mouse')
}

function middleOf(el: Element): [x: number, y: number] {
  const { left, top, width, height } = el.getBoundingClientRect()
  return [left + width / 2, top + height / 2]
}

// In a burst a tap begins every 220 ms: a pause of 170 and a press of 50. On "stop" the first is
// heard and ends at 50; the fifth begins at 880, which is 830 later and past the limit of 700. The
// ninth follows the fifth in the same way, so three are heard.
test.each([
  ['a double tap', 'send', [300], ['a']],
  ['a burst', 'send', Array(8).fill(170), ['a']],
  ['a burst', 'stop', Array(8).fill(170), ['a', 'a', 'a']],
  ['two taps', 'send', [400], ['a', 'a']],
])('%s on a key that says "%s", by finger and by mouse', (_, mode, pauses, clicks) => {
  const a = key('a')
  a.dataset.mode = mode
  document.body.append(a)
  for (const pause of [1000, ...pauses]) tapAt(...middleOf(a), pause)
  expect(heard).toEqual(clicks)
  for (const [n, pause] of [1000, ...pauses].entries()) tapAt(...middleOf(a), pause, n + 1)
  expect(heard).toEqual([...clicks, ...clicks])
})

test.each([0, 1])(
  'what has moved under the finger hears none of many quick taps, but the next (a mouse: %i)',
  (mouse) => {
    const a = h('button', { onclick: () => a.remove() }, 'a')
    document.body.append(a, key('b'))
    const place = middleOf(a)
    // The pauses of 100, 200 and 300 ms each stay below 350, counted from the tap before and not
    // from the first. For a finger the product is 0, which `tapAt` takes for a touch.
    for (const [n, pause] of [1000, 100, 200, 300].entries()) tapAt(...place, pause, mouse * (n + 1))
    expect(heard).toEqual([])
    tapAt(...place, 1000, mouse)
    expect(heard).toEqual(['b'])
  },
)

// Only 10 px and 100 ms lie between the taps, as in a double tap, but `a` is still where the first
// one landed, so the second is meant for `b`.
test('two keys side by side hear a quick tap each', () => {
  const [a, b] = [key('a'), key('b')]
  document.body.append(h('div', { style: 'display: flex' }, a, b))
  const { right, top } = a.getBoundingClientRect()
  tapAt(right - 5, top + 5, 1000)
  tapAt(right + 5, top + 5, 100)
  expect(heard).toEqual(['a', 'b'])
})

test('a double click on a switch turns it once, by its label too, and one on a word selects it', async () => {
  const box = h('input', { type: 'checkbox', id: 'box' })
  const label = h('label', { for: 'box' }, 'Sounds')
  const words = h('textarea', null, 'word word word word word')
  document.body.append(box, label, words)
  await userEvent.dblClick(label)
  expect(box.checked).toBe(true)
  await userEvent.dblClick(box)
  expect(box.checked).toBe(false)
  await userEvent.dblClick(words)
  // Some systems select the blank after the word, too.
  expect(words.value.slice(words.selectionStart, words.selectionEnd).trim()).toBe('word')
})

test('the keyboard does not come up for a field that the first half has uncovered', async () => {
  const field = h('textarea')
  const cover = h('button', { style: 'position: fixed; inset: 0', onclick: () => cover.remove() })
  document.body.append(field, cover)
  await userEvent.dblClick(cover, { position: { x: 20, y: 20 } })
  expect([cover.isConnected, document.activeElement]).toEqual([false, document.body])
  await userEvent.click(field)
  expect(document.activeElement).toBe(field)
})
