/** A judge that cannot fail proves nothing: each kind of damage to a flawless day is named for what it is. */

import { expect, test } from 'vitest'
import type { TypedLine } from './diary'
import { judgeAcknowledgements, judgePage, judgeStore, judgeUnsent, type Stored } from './judge'
import type { Bubble } from './reading'

type Lists = ReturnType<typeof flawlessDay>

const brain = 'assistant'
const typed = (text: string): TypedLine => ({ text, thread: brain, page: 'phone', atMs: 0 })
const stored = (text: string): Stored => ({ brain, r: text.startsWith('line') ? 'me' : 'cc', text, delivered: true })
const shown = (text: string): Bubble => ({ text, red: false, recalled: false })

function flawlessDay() {
  const texts = ['line 1', 'line 2', 'news']
  const marks: string[] = []
  return { lines: ['line 1', 'line 2'].map(typed), store: texts.map(stored), bubbles: texts.map(shown), marks }
}

const everywhere =
  (...texts: string[]) =>
  (day: Lists) =>
    Object.assign(day, { store: texts.map(stored), bubbles: texts.map(shown) })

test.for<[string, (day: Lists) => unknown, string[]]>([
  ['nothing', () => {}, []],
  ['a line that is nowhere', everywhere('line 1', 'news'), ['lost']],
  ['a line stored twice', everywhere('line 1', 'line 2', 'line 2'), ['doubled']],
  ['two lines stored the wrong way round', everywhere('line 2', 'line 1'), ['out of order']],
  [
    'nothing in a line that came late by its resend mark',
    (day) => Object.assign(everywhere('line 2', 'line 1')(day).lines[0] ?? {}, { marked: true }),
    [],
  ],
  ['a line that nobody typed', everywhere('line 1', 'line 2', 'line 3'), ['wrong']],
  ['an edit that is nowhere', ({ lines }) => Object.assign(lines[0] ?? {}, { edit: 'line 1 edited' }), ['lost']],
  ['a reply that is not shown', ({ bubbles }) => bubbles.pop(), ['lost']],
  ['a reply shown twice', ({ bubbles }) => bubbles.push(shown('news')), ['doubled']],
  ['a page in another order', ({ bubbles }) => bubbles.reverse(), ['out of order']],
  ['a reply that the store lacks', ({ store }) => store.pop(), ['wrong']],
  ['a mark left over', ({ marks }) => marks.push('Queued'), ['stuck']],
  ['a resend mark on a stored line', ({ bubbles }) => Object.assign(bubbles[0] ?? {}, { red: true }), ['stuck']],
  ['a silent reply', ({ store }) => Object.assign(store[2] ?? {}, { delivered: false }), ['unacknowledged']],
])('the judge sees %s', ([, damage, kinds]) => {
  const day = flawlessDay()
  damage(day)
  const { lines, store, bubbles, marks } = day
  const reading = { page: 'phone', threads: { [brain]: bubbles }, marks }
  const findings = [
    ...judgeStore(lines, store),
    ...judgePage(reading, lines, store),
    ...judgeUnsent('phone', reading, lines, store),
    ...judgeAcknowledgements('phone', store),
  ]
  expect([...new Set(findings.map(({ kind }) => kind))]).toEqual(kinds)
})
