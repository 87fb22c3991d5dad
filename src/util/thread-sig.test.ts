/*
 * Pins two exact signatures, then checks which changes to entries alter a signature and which do
 * not.
 */
import { expect, test } from 'vitest'
import { threadSig } from './thread-sig'

const sig = (...entries: unknown[]) => threadSig('assistant', '?', entries)

test('known signatures', () => {
  expect(sig()).toBe('0:0:1ramee1')
  // The 8 counts the characters of string values: "me", "text" and "hi" give 2 + 4 + 2.
  expect(sig({ r: 'me', kind: 'text', text: 'hi', ts: 1 })).toBe('1:8:jg5hm2')
})

test('whatever could show changes it', () => {
  const all = [
    sig({ a: 1 }, { a: 2 }),
    sig({ a: 2 }, { a: 1 }),
    sig({ a: '1' }, { a: 2 }),
    sig({ a: undefined }),
    sig({ a: null }),
    sig({ work: { steps: [{ t: 'Read' }] } }),
    sig({ work: { steps: [{ t: 'Edit' }] } }),
  ]
  expect(new Set(all).size).toBe(all.length)
})

test('the order of fields, private fields and a loop do not', () => {
  const loop: Record<string, unknown> = {}
  // The walk ends because nesting beyond the depth limit is mixed in as a fixed mark.
  loop.self = loop
  expect(sig({ a: 1, b: loop, _el: 1 })).toBe(sig({ _el: 2, b: loop, a: 1 }))
})
