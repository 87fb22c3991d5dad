import { expect, test } from 'vitest'
import { noticeOf, ownAddress } from './push-notice'

test.each([
  ['', {}],
  ['Plain words', { body: 'Plain words' }],
  ['42', {}],
  ['{"title":"T","body":"B","tag":"x","url":"/?b=a"}', { title: 'T', body: 'B', tag: 'x', data: { url: '/?b=a' } }],
])('the push %j', (payload, differs) => {
  expect(noticeOf(payload)).toEqual({ title: 'UVRA', body: '', tag: 'ew-task', data: {}, ...differs })
})

test.each([
  '//evil.test/',
  '/\\evil.test',
  'https://uvra.test.evil.test/',
  'https://uvra.test@evil.test/',
  'http://uvra.test/',
  'javascript:alert(1)',
  'blob:https://uvra.test/x',
  'https://',
  7,
  undefined,
])('a tap never leads to %j', (url) => {
  expect(ownAddress(url, 'https://uvra.test')).toBe('/')
})
