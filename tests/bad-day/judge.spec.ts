/** A judge that cannot fail proves nothing: each kind of damage to a flawless day is named for what it is. */

import { expect, test } from 'vitest'
import { f32to16, flatten, VOICE_RATE_HZ } from '@/util/pcm'
import type { Decision, TypedLine } from './diary'
import {
  judgeAcknowledgements,
  judgeDecisions,
  judgeMicrophone,
  judgePage,
  judgeSound,
  judgeStore,
  judgeUnsent,
  MIXED_WITH,
  type Stored,
} from './judge'
import type { Bubble } from './reading'
import { answerTo, pitchOf, voicesIn } from './sounds'

/**
 * Inferred from the flawless day, so a damage in the table can only touch fields that such a day
 * has.
 */
type Lists = ReturnType<typeof flawlessDay>

const brain = 'assistant'
const typed = (text: string): TypedLine => ({ text, thread: brain, page: 'phone', atMs: 0 })
const stored = (text: string): Stored => ({ brain, r: text.startsWith('line') ? 'me' : 'cc', text, delivered: true })
const shown = (text: string): Bubble => ({ text, red: false, recalled: false })
/**
 * It has no words, so a judge can't match it to a line by its text.
 */
const redVoice = (): Bubble => ({ ...shown(''), red: true })
/**
 * A function, not a constant: each call gives a new object. With one shared object, turning the
 * tap into a no would turn the decision too, and that damage would go unseen.
 */
const yes = (): Decision => ({ device: 'phone', question: 'May I?', allow: true })

/**
 * Built anew for every case, because the damages change its lists in place.
 */
function flawlessDay() {
  const texts = ['line 1', 'line 2', 'news']
  const marks: string[] = []
  // The store and the page get objects of their own from the same texts. So one can be damaged
  // without the other: "news" missing from the page is lost, "news" missing from the store is
  // wrong.
  const lists = { lines: ['line 1', 'line 2'].map(typed), store: texts.map(stored), bubbles: texts.map(shown), marks }
  // The second piece was cut, and went on where it had stopped.
  const heard: [number, number][] = [
    [0.05, 200],
    [0.07, 120],
    [0.07, 90],
  ]
  return { ...lists, heard, taps: [yes()], decisions: [yes()], openStreams: 0 }
}

const withdrawn = (how: TypedLine['withdrawn'] = 'in time'): TypedLine => ({ ...typed('line 3'), withdrawn: how })
const inCall = (): TypedLine => ({ ...typed('line 3'), spoken: 'in a call' })

const everywhere =
  (...texts: string[]) =>
  (day: Lists) =>
    Object.assign(day, { store: texts.map(stored), bubbles: texts.map(shown) })

// Each row holds a name, a damage and the kinds it must yield. What a damage returns is ignored,
// so a bare `pop()` or `push()` will do. The first row is the baseline: if the untouched day had a
// finding, the other rows would prove little. Rows that expect an empty list guard against a judge
// that is too strict.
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
  ['a caption without its file', ({ lines }) => Object.assign(lines[0] ?? {}, { file: '1.png' }), ['lost']],
  ['a voice message that is nowhere', ({ lines }) => lines.push({ ...typed('line 3'), spoken: 'held' }), ['lost']],
  ['a sentence of a call that is nowhere', ({ lines }) => lines.push(inCall()), ['lost']],
  [
    'a sentence of a call that came twice',
    (day) => everywhere('line 1', 'line 2', 'line 3', 'line 3')(day).lines.push(inCall()),
    ['doubled'],
  ],
  ['nothing in a line that was taken back', ({ lines }) => lines.push(withdrawn()), []],
  [
    'a line that was taken back and arrived',
    (day) => everywhere('line 1', 'line 2', 'line 3')(day).lines.push(withdrawn()),
    ['came back'],
  ],
  [
    'nothing in one whose page said that it might have arrived',
    (day) => everywhere('line 1', 'line 2', 'line 3')(day).lines.push(withdrawn('perhaps too late')),
    [],
  ],
  [
    'a line that was taken back and has its mark again',
    ({ lines, bubbles }) => lines.push(withdrawn()) && bubbles.push({ ...shown('line 3'), red: true }),
    ['came back'],
  ],
  ['a resend mark on a stored voice message', ({ bubbles }) => bubbles.push(redVoice()), ['stuck']],
  ['two voices in one message', everywhere('line 1', 'line 2', `line 3${MIXED_WITH}line 4`), ['mixed']],
  ['a piece played twice', ({ heard }) => heard.push([0.05, 200]), ['played twice']],
  ['a piece played twice at once', ({ heard }) => heard.push([0.18, 200]), ['played twice']],
  ['a piece that went on too early', ({ heard }) => heard.push([0.07, 40]), ['played twice']],
  ['an answer without a tap', ({ taps }) => taps.pop(), ['answered untapped']],
  ['two answers from one tap', ({ decisions }) => decisions.push(yes()), ['answered untapped']],
  ['a no that became a yes', ({ taps }) => Object.assign(taps[0] ?? {}, { allow: false }), ['answered untapped']],
  [
    'an answer to the next question',
    ({ taps }) => Object.assign(taps[0] ?? {}, { question: 'Or?' }),
    ['answered untapped'],
  ],
  ['nothing in a tap that was not taken', ({ decisions }) => decisions.pop(), []],
  ['a microphone left open', (day) => day.openStreams++, ['microphone open']],
])('the judge sees %s', ([, damage, kinds]) => {
  const day = flawlessDay()
  damage(day)
  // Taken out only after the damage: `everywhere` puts new arrays into the day, and names bound
  // earlier would still hold the old ones.
  const { lines, store, bubbles, marks } = day
  const reading = { page: 'phone', threads: { [brain]: bubbles }, marks }
  // Every judge sees every damage, so a case also fails when a judge that should keep quiet speaks
  // up.
  const findings = [
    ...judgeStore(lines, store),
    ...judgePage(reading, lines, store),
    ...judgeUnsent('phone', reading, lines, store),
    ...judgeAcknowledgements('phone', store),
    ...judgeSound('phone', day.heard),
    ...judgeDecisions(day.decisions, day.taps),
    ...judgeMicrophone('phone', day.openStreams),
  ]
  // Several judges may report the same damage, so repeated kinds count once. The comparison is
  // exact: a further kind fails the case just as a missing one does.
  expect([...new Set(findings.map(({ kind }) => kind))]).toEqual(kinds)
})

// Two held messages, nothing stored, one red bubble: exactly one of the two may be reported as
// unsent, and the page itself has no flaw.
test('one resend mark vouches for one voice message', () => {
  const lines = ['line 1', 'line 2'].map((text): TypedLine => ({ ...typed(text), spoken: 'held' }))
  const reading = { page: 'phone', threads: { [brain]: [redVoice()] }, marks: [] }
  expect([judgeUnsent('phone', reading, lines, []).length, judgePage(reading, lines, [])]).toEqual([1, []])
})

test('the recogniser hears a tenth of a second of another voice, and none where there is none', () => {
  // A pure sine at the voice's pitch, peaking at 0.3. The length follows from the sample rate, so
  // `ms` is real time whatever the rate.
  const tone = (voice: number, ms: number) =>
    new Float32Array((ms * VOICE_RATE_HZ) / 1000).map(
      (_, at) => 0.3 * Math.sin((2 * Math.PI * pitchOf(voice) * at) / VOICE_RATE_HZ),
    )
  const heardIn = (...pieces: Float32Array[]) => voicesIn(Buffer.from(f32to16(flatten(pieces))))
  // The 99 zero samples break the tone in two. Neither the gap nor the jump in the wave may pass
  // for another voice, and voice 7 is listed once although it sounds twice.
  expect(heardIn(tone(7, 333), new Float32Array(99), tone(7, 333))).toEqual([7])
  expect(heardIn(tone(7, 333), tone(8, 100), tone(7, 333))).toEqual([7, 8])
})

test('no two pieces of all the spoken replies sound alike', () => {
  const sentences = Array.from({ length: 30 }, (_, voice) => answerTo(voice)).flat()
  // A level that repeats within one sound counts once here, so the check below compares levels
  // between sounds.
  const levels = sentences.flatMap((sound) => [...new Set(sound)])
  // Levels must differ after rounding to two decimals: 0.051 and 0.054 would both become "0.05"
  // and fail.
  expect(new Set(levels.map((level) => level.toFixed(2))).size).toBe(levels.length)
  // Float samples reach full scale at 1, so every level has to stay below it, on either side of
  // zero.
  expect(Math.max(...levels.map(Math.abs))).toBeLessThan(1)
})
