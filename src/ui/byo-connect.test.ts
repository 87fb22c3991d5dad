/*
 * Pins the pure rules of the own-key form with small hand-made key records, without a DOM, a
 * network or shared state. One table puts each record through five rules at once, so that their
 * answers to the same state are checked side by side. The rest covers the receipt of a send, the
 * evidence behind the status, the two-tap deletion and the fallback between provider lists.
 */
import { expect, test } from 'vitest'
import * as byo from './byo-connect'

/**
 * Carries no `saved`, as from a cloud that does not report its stored keys; rows add the list
 * where it matters.
 */
const A = { set: true, provider: 'a', model: 'm' }

test.each([
  ['a cloud that says nothing', undefined, 'a', [false, '', false, false, 'none']],
  ['no list of saved keys, the one in use', A, 'a', [true, 'inuse', false, false, 'none']],
  ['no list, another', A, 'b', [false, '', false, false, 'none']],
  ['no list, and no word on `set`', { provider: 'a' }, 'a', [false, '', false, false, 'none']],
  ['an unreadable store, the one in use', { ...A, saved: [] }, 'a', [true, 'inuse', true, false, 'none']],
  ['an unreadable store, another', { ...A, saved: [] }, 'b', [false, '', true, false, 'none']],
  ['the last key gone', { set: false, saved: [] }, 'a', [false, '', true, true, 'none']],
  ['saved and not in use', { set: false, saved: ['a', 'c'] }, 'c', [true, 'saved', true, false, 'none']],
  ['not saved', { ...A, saved: ['a'] }, 'b', [false, '', false, true, 'nosaved']],
  ['no provider', { ...A, saved: ['a', ''] }, '', [false, '', false, false, 'none']],
])('switch, tag, forget, proof and line: %s', (_, byoKey, provider, expected) => {
  // This order must match the first four expected values. With `saved: []` and 'a' in use,
  // switching falls back to the key in use and deletion is offered, but it has not landed while
  // `set` is true.
  const rules = [byo.canSwitchNow, byo.providerTag, byo.canForget, byo.forgetLanded]
  expect([...rules.map((rule) => rule(byoKey, provider)), byo.byoProvSay(byoKey, provider).kind]).toEqual(expected)
})

// Names are trimmed and cut to 80 characters before they are compared, so 80 and 133 times 'x'
// match.
test.each([
  [A, { provider: 'a', model: ' m ' }, true],
  [A, { provider: 'a', model: '' }, true],
  [A, { provider: 'a', model: 'n' }, false],
  [A, { provider: 'b', model: 'm' }, false],
  [{ ...A, set: false }, { provider: 'a', model: 'm' }, false],
  [{ ...A, model: 'x'.repeat(80) }, { provider: 'a', model: 'x'.repeat(133) }, true],
])('%j is the receipt of %j: %s', (byoKey, sent, landed) => {
  expect(byo.receiptLanded(byoKey, sent)).toBe(landed)
})

test.each([
  [{ isByo: false, live: 'm' }, 'none'],
  [{ live: 'm', phase: 'fail' }, 'inuse'],
  [{ live: 'm', sel: 'n', phase: 'fail' }, 'mismatch'],
  [{ phase: 'fail', cloudSet: true }, 'fail'],
  [{ phase: 'sending', cloudSet: true }, 'sending'],
  [{ cloudSet: true }, 'connected'],
  [{ cloudSet: null }, 'set'],
] as const)('the status of %j is "%s"', (facts, kind) => {
  // `isByo` stands before the spread so that the first row can turn it off.
  expect(byo.byoStatus({ isByo: true, ...facts }).kind).toBe(kind)
})

test('a first tap on one provider never deletes the key of another', () => {
  expect([byo.forgetTap('a', 'b'), byo.forgetTap('', ''), byo.forgetTap('a', 'a')]).toEqual([
    { armed: 'b', send: false },
    { armed: '', send: false },
    { armed: '', send: true },
  ])
})

test('a list of nothing but broken providers gives way to the kept one', () => {
  const kept = [{ id: 'a', keyPrefix: '', models: [{ id: 'm' }] }]
  expect(byo.pickProvList([{ id: '' }, { id: 7 }, null], kept)).toEqual([{ id: 'a', label: 'a' }])
})
