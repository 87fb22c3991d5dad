/*
 * Runs `turnsOf` on small hand-made queues and compares the turns, joined by spaces, with an
 * expected string. Each row of the table names only what differs from a plain unsent line of this
 * tab; `turns` fills in the rest of the entries and of the line's facts. The words come out in the
 * order of the entries.
 */
import { expect, test } from 'vitest'
import type { OutboxEntry } from './entry'
import { type Line, turnsOf } from './turns'

/**
 * The connection is compared by identity, so `outNow` and `facts` must share this very object;
 * another `{}` would count as an earlier line.
 */
const LINE = {}

/** Of this tab, on a line whose first history has come, unless a case says otherwise. */
function turns(entries: Partial<OutboxEntry>[], line: Partial<Line> = {}): string {
  // Makes a new object each time: the result is a map keyed by entry, and a constant listed twice
  // would otherwise fill one place.
  const whole = entries.map((entry, at): OutboxEntry => {
    const lasting = { cmid: `${at}`, uid: 'ann', tok: '', payload: null, quote: null, ts: at, tries: 0 } as const
    return { ...lasting, kind: 'text', brain: 'a', state: 'unsent', stuck: false, samples: 0, tab: 'this', ...entry }
  })
  const never = () => false
  const facts = { tab: 'this', conn: LINE, mayRelease: true, waitedOut: false, dedupe: true }
  const asked = { isSendable: () => true, isInHand: never, ask: never }
  return [...turnsOf(whole, { ...facts, ...asked, ...line }).values()].join(' ')
}

const line = {}
const elsewhere = { brain: 'b' }
const theirs = { tab: 'other' }
/**
 * `uploading` makes it busy; the kind alone would not.
 */
const photo = { kind: 'file', uploading: true } as const
const outNow = { state: 'sent', sentOn: LINE } as const
/**
 * Without `sentOn` it belongs to an earlier line: it waits until `mayRelease`, then rests unless
 * in doubt.
 */
const outBefore = { state: 'sent' } as const
const yes = () => true

test.each<[what: string, entries: Partial<OutboxEntry>[], line: Partial<Line>, expected: string]>([
  ['lines go in their order', [line, elsewhere], {}, 'goes goes'],
  ['before the first history all wait', [line, elsewhere], { mayRelease: false }, 'waits waits'],
  ['what is out, or asks for a tap, holds up nothing', [outNow, { state: 'held' }, line], {}, 'rests rests goes'],
  ['an upload holds up its own thread only', [line, photo, line, elsewhere], {}, 'goes busy busy goes'],
  ['what stands behind an upload holds up no other thread', [photo, outBefore, elsewhere], {}, 'busy rests goes'],
  ['what an earlier line took waits for the history', [outBefore, line], { mayRelease: false }, 'waits waits'],
  [
    'one that the history lacked, and that is not resent, is left to the person',
    [{ ...outBefore, judged: true }, line],
    { mayRelease: false, dedupe: false },
    'rests waits',
  ],
  ['one in doubt holds up the rest', [outBefore, line], { dedupe: false, ask: yes }, 'waits waits'],
  ['but not for ever', [outBefore, line], { dedupe: false, ask: yes, waitedOut: true }, 'rests goes'],
  ["nobody else's words leave", [line, line], { isSendable: ({ ts }) => ts > 0 }, 'rests goes'],
  ['another tab sends its own, and comes first', [theirs, line], {}, 'waits waits'],
  [
    "what stands behind that tab's upload holds up no other thread",
    [theirs, line, elsewhere],
    { isInHand: yes },
    'busy busy goes',
  ],
  ['that tab may be frozen', [theirs, line], { waitedOut: true }, 'goes goes'],
  ['or have something in hand', [theirs, line], { waitedOut: true, isInHand: yes }, 'rests goes'],
  ['its files are never sent from here', [{ ...theirs, kind: 'file' }, line], { waitedOut: true }, 'rests goes'],
])('%s', (_, entries, line, expected) => {
  // `line` is the row's overrides here, not the entry of that name above.
  expect(turns(entries, line)).toBe(expected)
})
