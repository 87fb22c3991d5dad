import { describe, expect, it } from 'vitest'
import { codexApprovalQuestion, localizeCodexApprovalQuestion } from './codex-approval-copy'

const GRANT = 'Run this command once; save no rule.'
const TAIL = 'Above current tier; approval needed. No: decline.'
const line = (json: string) => `${GRANT} ${json} ${TAIL}`
const keyName = (key: string) => key.replace('codexAsk.', '')

describe('codexApprovalQuestion', () => {
  it('writes the facts whole and without a space', () => {
    expect(codexApprovalQuestion('command', { cmd: 'rm -r a\nb' })).toBe(line('{"cmd":"rm\\u0020-r\\u0020a\\nb"}'))
  })

  it('asks up to 240 characters and never shortens', () => {
    const room = 240 - line('""').length
    expect(codexApprovalQuestion('command', 'x'.repeat(room))).toHaveLength(240)
    expect(codexApprovalQuestion('command', 'x'.repeat(room + 1))).toBeNull()
  })

  const cyclic: unknown[] = []
  cyclic.push(cyclic)
  it.each<[string, ...Parameters<typeof codexApprovalQuestion>]>([
    ['an unknown kind', 'shell', {}],
    ['no facts', 'command', undefined],
    ['cyclic facts', 'command', cyclic],
    ['an empty translation', 'command', {}, () => ''],
    ['a translation of two lines', 'command', {}, () => 'a\n'],
    ['a translation that is no text', 'command', {}, () => 7],
    ['a translator that fails', 'command', {}, () => JSON.parse('')],
  ])('refuses %s', (_, ...args) => {
    expect(codexApprovalQuestion(...args)).toBeNull()
  })
})

describe('localizeCodexApprovalQuestion', () => {
  it.each([
    ['command', 'no'],
    ['destination', 'no'],
    ['files', 'no'],
    ['turnNetwork', 'noNetwork'],
  ])('translates a %s question around its facts', (kind, decline) => {
    const english = codexApprovalQuestion(kind, { to: 'a b' })
    expect(localizeCodexApprovalQuestion(english, keyName)).toBe(`${kind} {"to":"a\\u0020b"} why ${decline}`)
    expect(localizeCodexApprovalQuestion(english)).toBe(english)
  })

  it('leaves other questions alone', () => {
    expect(localizeCodexApprovalQuestion('May I delete the folder?', keyName)).toBe('May I delete the folder?')
  })

  it.each([
    ['a plain space in the facts', line('{"cmd": "ls"}')],
    ['a key that hides another', line('{"cmd":"rm","cmd":"ls"}')],
    ['facts that are no JSON', line('ls')],
    ['no facts', `${GRANT} ${TAIL}`],
    ['another ending', line('{}').replace('decline', 'approve')],
    ['no text', 7],
  ])('denies %s', (_, raw) => {
    expect(localizeCodexApprovalQuestion(raw, keyName)).toBeNull()
  })

  it('denies a question that its translation makes too long', () => {
    expect(localizeCodexApprovalQuestion(line('{}'), () => 'x'.repeat(80))).toBeNull()
  })
})
