import { expect, test } from 'vitest'
import { ViewCompact } from './compact-rule'

const READ = { state: 'ok', used: 500 }
const ABLE = { compactOk: 1 }

test.each([
  [READ, {}, ABLE, true],
  [READ, {}, {}, false],
  [{ state: 'ok', used: 0 }, { hasMsgs: true }, ABLE, false],
  [{ state: 'compact' }, { hasMsgs: true }, ABLE, true],
  [{ state: 'none' }, { hasMsgs: false }, ABLE, false],
  [{ state: 'na' }, { hasMsgs: true }, ABLE, false],
])('with %j, %j and %j it is offered: %s', (context, thread, agent, show) => {
  expect(ViewCompact.of(context, thread, agent).show).toBe(show)
})

test.each([
  [{ busy: true }, { online: false, compacting: 1 }, 'offline'],
  [{ busy: true }, { compacting: 1 }, 'compacting'],
  [{ busy: true }, { busy: true }, 'busy'],
  [{}, { busy: true }, 'bgbusy'],
  [{}, {}, ''],
])('%j and %j wait for: %s', (thread, agent, why) => {
  expect(ViewCompact.of(READ, thread, agent)).toMatchObject({ why, disabled: why !== '' })
})

test('a translator that has no text never puts a key on screen', () => {
  expect(ViewCompact.why({}, { online: false }, (key: string) => key).note).toBe('电脑离线')
})

test.each([
  [[{ text: 'hi' }, { kind: 'compact', text: 'Compacted' }], false],
  [[{ kind: 'compact' }, { text: 'hi' }, { kind: 'compact_fail', text: 'Failed' }], true],
  [[{ kind: 'compact' }, { kind: 'compact_fail', text: 'Failed' }], false],
  [[{ text: ' \ufffd\ud83d ' }], false],
  [[{ text: '😀' }], true],
  [[{ kind: 'image' }], true],
  [[{ text: 'elsewhere' }], false],
])('talked since in %j: %s', (entries: { kind?: string; text?: string }[], talked) => {
  expect(ViewCompact.talkedSince(entries, '', ({ text }) => text !== 'elsewhere')).toBe(talked)
})
