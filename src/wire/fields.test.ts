import { describe, expect, it } from 'vitest'
import { forwardWhitelist, isOptional, pickFields, runtimeMetaOf, stripOptional, tombIdOf } from './fields'

const BASE = ['type', 'computerId', 'agentKind', 'action']

describe('pickFields', () => {
  it.each<[string, unknown, string[], object]>([
    [
      'carries every value but undefined',
      { a: null, b: false, c: 0, d: '', e: undefined },
      ['a', 'b', 'c', 'd', 'e', 'f'],
      { a: null, b: false, c: 0, d: '' },
    ],
    [
      'follows the order of the list, marked or not',
      { brain: 'b', turn: 1 },
      ['turn?', 'brain', 'turn'],
      { turn: 1, brain: 'b' },
    ],
    [
      'drops what is not listed, and carries nested values whole',
      { token: {}, quote: { x: 1 } },
      ['quote'],
      { quote: { x: 1 } },
    ],
    ['finds nothing in a text', 'abc', ['length'], {}],
    ['finds nothing in null', null, ['type'], {}],
  ])('%s', (_, source, list, picked) => {
    expect(Object.entries(pickFields(source, list))).toEqual(Object.entries(picked))
  })

  it.each([
    ['turn', false, 'turn'],
    ['turn?', true, 'turn'],
    ['turn??', true, 'turn?'],
    ['a?b', false, 'a?b'],
  ])('reads the mark of %s', (entry, optional, name) => {
    expect([isOptional(entry), stripOptional(entry)]).toEqual([optional, name])
  })
})

describe('forwardWhitelist', () => {
  it.each<[unknown, string[]]>([
    ['add', ['cwd', 'name', 'reqId']],
    ['setperm', ['perm', 'instanceId']],
    ['recover', ['tombId', 'reqId']],
    ['login', ['mode']],
    ['', []],
    ['constructor', []],
    [['add'], []],
    [undefined, []],
  ])('of %j', (action, extra) => {
    expect(forwardWhitelist(action)).toEqual([...BASE, ...extra])
  })

  it('hands out a list of its own each time', () => {
    forwardWhitelist('none').push('token')
    expect(forwardWhitelist('none')).toEqual(BASE)
  })
})

describe('tombIdOf', () => {
  it.each([
    ['a', 'b', '28e4c71051972f76'],
    ['codex', '/项目/😀', '9628635c57aa4dce'], // code units, not bytes
    ['codex', '/code/600', '08cfbf170d90128d'], // both halves keep their leading zero
  ])('of %s and %s', (kind, path, handle) => {
    expect(tombIdOf(kind, path)).toBe(handle)
  })
})

describe('runtimeMetaOf', () => {
  it.each([
    [undefined, { replyChannel: 'cli' }],
    [{ runtimeMeta: null }, { replyChannel: 'cli' }],
    [{ runtimeMeta: { origin: 'app' } }, { replyChannel: 'cli', origin: 'app' }],
    [{ runtimeMeta: { replyChannel: 'app' } }, { replyChannel: 'app' }],
  ])('of %j is a fresh record over the default', (task, meta) => {
    expect(runtimeMetaOf(task)).toEqual(meta)
    expect(runtimeMetaOf(task)).not.toBe(runtimeMetaOf(task))
  })
})
