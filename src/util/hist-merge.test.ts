import { expect, test } from 'vitest'
import { entriesIn, type HistEntry, urlTail } from './hist-entry'
import { histKey, histSweep } from './hist-key'
import { interimLandedOnly, interimTailCount, isAssistantReply, mergeHistory, stagedHistoryWriter } from './hist-merge'

type Fields = Partial<HistEntry>

const me = (text: string, fields: Fields = {}): HistEntry => ({ r: 'me', kind: 'text', text, ...fields })
const cc = (text: string, fields: Fields = {}): HistEntry => ({ r: 'cc', kind: 'text', text, ...fields })
const no = (seq: number, fields: Fields = {}): Fields => ({ seq, ts: 1000 + seq, ...fields })
const pending = (fields: Fields = {}): Fields => ({ pend: 1, ts: 5, ...fields })
const voice = (...urls: string[]): Fields => ({ kind: 'voice', urls })
const merge = (local: HistEntry[], batch: unknown) =>
  mergeHistory(local, entriesIn(structuredClone(batch)), histKey, histSweep)

const LONG = 'x'.repeat(9000)
const CHECKS = { reports: [] }
const EDIT = { text: 'later', at: 30 }

test.for<[string, HistEntry[], unknown[], HistEntry[], number]>([
  ['a live copy is claimed', [cc(' hi\n', pending())], [cc('hi', no(1))], [cc(' hi\n', no(1))], 0],
  [
    'a sentence said twice stays two',
    [me('ok', pending())],
    [me('ok', no(1)), me('ok', no(2))],
    [me('ok', no(1)), me('ok', no(2))],
    1,
  ],
  ['an entry that a batch holds twice comes once', [], [me('a', no(1)), me('a', no(1))], [me('a', no(1))], 1],
  ['what is no record is dropped', [], [null, 7, 'x', [], me('a', no(1))], [me('a', no(1))], 1],
  ['another number is another message', [me('a', no(5))], [me('a', no(6))], [me('a', no(5)), me('a', no(6))], 1],
  ['the same number takes the time', [me('a', { seq: 5, ts: 1 })], [me('a', no(5))], [me('a', no(5))], 0],
  [
    'the pending copy goes before an old one',
    [me('a', pending()), me('a', { ts: 9 })],
    [me('a', no(1))],
    [me('a', no(1)), me('a', { ts: 9 })],
    0,
  ],
  [
    'of equal lines the one with the id is claimed',
    [me('ok', pending({ cmid: 'a' })), me('ok', pending({ cmid: 'b', wait: 1 }))],
    [me('ok', no(1, { cmid: 'a' }))],
    [me('ok', no(1, { cmid: 'a' })), me('ok', pending({ cmid: 'b', wait: 1 }))],
    0,
  ],
  [
    'a parked line does not pass for its twin from another device',
    [me('ok', pending({ cmid: 'a' }))],
    [me('ok', no(1, { cmid: 'b' })), me('ok', no(2, { cmid: 'c', ...voice('/v') }))],
    [me('ok', pending({ cmid: 'a' })), me('ok', no(1, { cmid: 'b' })), me('ok', no(2, { cmid: 'c', ...voice('/v') }))],
    2,
  ],
  [
    'a line that failed and had arrived after all has not failed',
    [me('a', pending({ fail: 1 })), me('b', no(2, { fail: 1 }))],
    [me('a', no(1)), me('b', no(2))],
    [me('a', no(1)), me('b', no(2))],
    0,
  ],
  [
    'another text under the same number and time takes the place of the one we had',
    [cc('half', no(1)), cc('b', no(2))],
    [cc('half and more', no(1))],
    [cc('half and more', no(1)), cc('b', no(2))],
    1,
  ],
  [
    'a long line is known by its beginning',
    [me(LONG, pending())],
    [me(LONG.slice(0, 8000), no(1))],
    [me(LONG, no(1))],
    0,
  ],
  [
    "an entry without a thread is the assistant's, and an agent has another",
    [me('a', pending({ brain: 'agent:x' })), me('a', pending({ brain: 'assistant' }))].reverse(),
    [me('a', no(1))],
    [me('a', no(1, { brain: 'assistant' })), me('a', pending({ brain: 'agent:x' }))],
    0,
  ],
  [
    'a reply is known by its id and keeps its thinking',
    [cc('hal', pending({ rid: 'r', thinking: { text: 'mine' } }))],
    [cc('half and more', no(1, { rid: 'r', thinking: { text: 'theirs' } }))],
    [cc('half and more', no(1, { rid: 'r', thinking: { text: 'mine' } }))],
    1,
  ],
  [
    'two ids are two replies',
    [cc('a', pending({ rid: 'x' }))],
    [cc('a', no(1, { rid: 'y' }))],
    [cc('a', pending({ rid: 'x' })), cc('a', no(1, { rid: 'y' }))],
    1,
  ],
  [
    'a fuller recording replaces a fragment',
    [cc('a', pending({ ...voice('https://host/v/1'), codeChecks: CHECKS }))],
    [cc('a b', no(1, voice('/v/1', '/v/2')))],
    [cc('a b', no(1, { ...voice('/v/1', '/v/2'), codeChecks: CHECKS }))],
    1,
  ],
  [
    'a shorter one does not',
    [cc('a b', pending(voice('/v/1', '/v/2')))],
    [cc('a', no(1, voice('/v/1')))],
    [cc('a b', no(1, voice('/v/1', '/v/2')))],
    0,
  ],
  [
    'a text copy of a spoken reply is swept',
    [cc('a', pending())],
    [cc('a', no(1, voice('/v')))],
    [cc('a', no(1, voice('/v')))],
    1,
  ],
  [
    'what the user types is no copy of what they once said',
    [me('Yes', pending({ cmid: 'a' }))],
    [me('Yes', no(1, voice('/v')))],
    [me('Yes', pending({ cmid: 'a' })), me('Yes', no(1, voice('/v')))],
    1,
  ],
  [
    'a file takes its caption',
    [me('', pending({ kind: 'file', url: 'https://host/f?x' }))],
    [me('look', no(1, { kind: 'image', url: '/f' }))],
    [me('look', no(1, { kind: 'file', url: 'https://host/f?x' }))],
    0,
  ],
  [
    'a recall is taken, an earlier edit is not',
    [me('a', no(1, { edited: EDIT }))],
    [me('a', no(1, { recalled: 1, edited: { text: 'earlier', at: 20 } }))],
    [me('a', no(1, { recalled: 1, edited: EDIT }))],
    0,
  ],
])('%s, and a replay changes nothing', ([, local, batch, merged, landed]) => {
  const result = merge(local, batch)
  expect(local).toEqual(merged)
  expect([result.changed, result.landed.length]).toEqual([true, landed])
  expect(merge(local, batch)).toEqual({ changed: false, ridFilled: false, landed: [] })
  expect(local).toEqual(merged)
})

test('a reply id alone is worth saving, not drawing', () => {
  const local = [cc('a', no(1))]
  expect(merge(local, [cc('a', no(1, { rid: 'r' }))])).toEqual({ changed: false, ridFilled: true, landed: [] })
  expect(local[0]?.rid).toBe('r')
})

test('a sent file is not written when its numbered echo came first', () => {
  const local = [me('', no(1, { kind: 'image', url: '/a' })), me('', pending({ kind: 'image', url: '/b' }))]
  const write = stagedHistoryWriter(
    () => local,
    (entry) => local.push(entry),
    urlTail,
  )
  for (const url of ['https://host/a', 'https://host/b']) write(me('', { kind: 'image', url }))
  expect(local.map(({ url }) => url)).toEqual(['/a', '/b', 'https://host/b'])
})

test('what counts as an answer', () => {
  const answers = [cc('a'), cc('', voice('/v'))]
  const marks: Fields[] = [{ sys: 1 }, { interim: 1 }, { pushWhat: 'done' }, { proactive: 1 }, { kind: 'image' }]
  const others = [me('a'), cc(' '), ...marks.map((mark) => cc('a', mark))]
  expect([...answers, ...others].filter(isAssistantReply)).toEqual(answers)
})

test('interim lines make their entrance only when they are all that landed, at the very end', () => {
  const line = cc('working', { interim: 1 })
  expect(interimLandedOnly([line, me('a')], ({ r }) => r === 'cc')).toEqual([line])
  expect(interimLandedOnly([line, me('a')], () => true)).toBeUndefined()
  expect([[me('a'), line], [line, me('a')], [{ ...line }]].map((all) => interimTailCount(all, [line]))).toEqual([
    1, 0, 0,
  ])
})
