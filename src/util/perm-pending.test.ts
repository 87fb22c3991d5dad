/*
 * Sends permission changes into a fresh table, answers them in varying order and checks which
 * agent's name comes back, then checks the words shown for a result. The helpers `send` and
 * `answer` share the `pending` table and fix the agent kind, so cases differ by computer and
 * instance.
 */
import { beforeEach, expect, test } from 'vitest'
import { setCurLang } from '@/i18n'
import { noteChangeSent, type PermPending, permResultText, takeChange } from './perm-pending'
import { table } from './table'

let pending: PermPending

const send = (computerId: string, instanceId: string, name: string) =>
  noteChangeSent(pending, { computerId, agentKind: 'codex', instanceId }, { name, level: 'Read-only' })
const answer = (computerId?: string, instanceId?: string) =>
  takeChange(pending, { computerId, agentKind: 'codex', instanceId })?.name

beforeEach(() => {
  // The last table matches English words, so the language must be set first.
  setCurLang('en')
  pending = table()
})

test("one computer's answer never takes the change of another, or of another instance", () => {
  send('studio', '1', 'Nova')
  send('office', '1', 'Otto')
  // The order matters: a matching answer removes its change, so the same question asked again
  // finds nothing.
  const answers = [answer('studio', '2'), answer('studio', '1'), answer('studio', '1'), answer('office', '1')]
  expect(answers).toEqual([undefined, 'Nova', undefined, 'Otto'])
})

test('a change without an instance is answered by any of its kind', () => {
  send('studio', '', 'Nova')
  // The change lies under "codex#". Instance 7 finds nothing under "codex#7", falls back to that
  // key and empties it.
  expect([answer('studio', '7'), answer('studio')]).toEqual(['Nova', undefined])
})

test('an answer that names no computer names an agent only when one alone can be meant', () => {
  send('studio', '1', 'Nova')
  expect(answer(undefined, '1')).toBe('Nova')
  // The first answer used up Nova's change, so it is sent again. Now two computers match and no
  // name is returned.
  send('studio', '1', 'Nova')
  send('office', '1', 'Otto')
  expect(answer(undefined, '1')).toBeUndefined()
})

const change = { name: 'Nova', level: 'Read-only' }

// A known change outranks the note, and so does a deferral; the note appears when both are absent.
test.each([
  [{ note: 'Fine' }, change, /^“Nova” permission set to: Read-only \(effective/],
  [{ permDeferred: true }, change, /^“Nova” .* old tier/],
  [{ note: 'Fine' }, undefined, /^Fine$/],
  [{}, undefined, /^Permission updated$/],
  [{ note: 'Fine', permDeferred: true }, undefined, /^Permission updated .* old tier/],
])('the words for %o and %o', (result, sent, words) => {
  expect(permResultText(result, sent)).toMatch(words)
})
