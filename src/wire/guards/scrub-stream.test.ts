import { expect, test } from 'vitest'
import { HARD_STREAMS } from '../../../tests/support/hard-texts'
import { MASK_CODE, MASK_KEY, scrubWith } from './scrub-spans'
import { holdStreamPrefix, isCjkBreak, type StreamOptions, scrubStreamStep, streamBoundary } from './scrub-stream'

const MASKS = [MASK_KEY, MASK_CODE]
const VALUES = ['one two three', 'three four five six', 'la la la', 'aaaa', '甲乙丙', '丙丁戊己庚']
const pem = (side: string, kind = 'PRIVATE') => `-----${side} ${kind} KEY-----`

function options(cap?: number): StreamOptions {
  return { scrub: (text) => scrubWith(text, VALUES), masks: MASKS, knownValues: VALUES, maskKey: MASK_KEY, cap }
}

/** What each piece releases, and at last the flush. */
function stream(pieces: string[], cap?: number): string[] {
  let raw = ''
  let emitted = 0
  return [...pieces, ''].map((piece, index) => {
    raw += piece
    const step = scrubStreamStep(raw, emitted, index === pieces.length, options(cap))
    emitted = step.emitted
    return step.text
  })
}

function inPieces(text: string, size: number): string[] {
  return Array.from({ length: Math.ceil(text.length / size) }, (_, i) => text.slice(i * size, (i + 1) * size))
}

// "|" parts the pieces and what they release; "#" is the key mask.
test.each([
  ['token: |假的XXXX假的|XXXXXX| ', 'token: |||# |'],
  ['token: |假的XX| ', 'token: ||假的XX |'],
  ['验证码|123456|，好', `验证|码|${MASK_CODE}，|好`],
  ['say one |two |three| now', 'say |||# |now'],
  [`key:\n${pem('BEGIN')}\n|fake\n|${pem('END')}\n`, 'key:\n||#\n|'],
  [`key:\n${pem('BEGIN')}\n|fake\n`, 'key:\n||#'],
  ['-----BEGIN PUBLIC |KEY-----\n', `|${pem('BEGIN', 'PUBLIC')}\n|`],
  ['你好世|界', '你好|世|界'],
  ['连db://me:假的|假的|@host ', '连||db://me:#@host |'],
])('%j is released as %j', (pieces, released) => {
  expect(stream(pieces.split('|'))).toEqual(released.replaceAll('#', MASK_KEY).split('|'))
})

test.each([
  'a one two three four five six b',
  'a one two three four five b',
  'a la la la la la b',
  '是甲乙丙丁戊己庚吧',
  '是{"password":"假的假的假的假的假的假的"}吧',
  '是DB_PASSWD=假的假的假的假的假的假的 吧',
  '用 --password = 假的假的 登录',
  '用 curl -u me:假的假的 和 Authorization: Bearer 假的假的 吧',
  `密钥${pem('BEGIN', 'RSA PRIVATE')}\n假的 假的\n${pem('END', 'RSA PRIVATE')}好了`,
  // The key of each value hides under another secret's mask.
  `用sk-${'X'.repeat(20)}_token=假的假的假的假的假的假的 吧`,
  'https://host?sig=db://me:X&假的假的@host 吧',
  `密钥是sk-${'X'.repeat(20)}，验证码是 123456。𠀀𠀀`,
])('however %j is cut, the stream shows what scrubbing it whole shows', (text) => {
  for (let size = 1; size <= text.length; size++) {
    expect(stream(inPieces(text, size)).join(''), `pieces of ${size}`).toBe(scrubWith(text, VALUES))
  }
})

test.each([
  ['a one tw', 'a '],
  ['a la la la', 'a la la la'],
  ['a one two three four fi', 'a one two three'],
  ['a -----BEGIN RSA PRIVATE KEY---', 'a '],
  ['a -----BEGIN here', 'a -----BEGIN here'],
])('of %j only %j may be scrubbed before the flush', (raw, held) => {
  expect(holdStreamPrefix(raw, false, VALUES, MASK_KEY)).toBe(held)
  expect(holdStreamPrefix(raw, true, VALUES, MASK_KEY)).toBe(raw)
})

test.each([
  ['a b\tc', 0, 4],
  ['a bcd', 3, 3],
  ['你好-', 0, 1],
  ['𠀀𠀀', 0, 2],
  [`是${MASK_KEY}x`, 0, 1],
  ['是[已隐去', 0, 1],
  ['是mytoken=假的token=假的', 0, 1],
])('%j from %i is cut at %i', (text, from, cut) => {
  expect(streamBoundary(text, from, ['', ...MASKS])).toBe(cut)
})

test('CJK letters and wide punctuation are cut points, wide Latin letters and digits are not', () => {
  expect([...'中あカ한ㄅ𠀀。，！﹖\u3000Ａ１a,é😀'].filter(isCjkBreak).join('')).toBe('中あカ한ㄅ𠀀。，！﹖\u3000')
})

test('the cap holds to the end, and cuts a mask rather than a secret', () => {
  expect(stream([`是sk-${'X'.repeat(20)} and more `], 4)).toEqual(['是', MASK_KEY.slice(0, 3)])
  expect(stream(['a b '], 0)).toEqual(['', ''])
})

test.each([
  [undefined, 0, { text: '', emitted: 0 }],
  ['abc', 9, { text: '', emitted: 3 }],
  ['abc', -1, { text: 'abc', emitted: 3 }],
  ['abc', Number.NaN, { text: 'abc', emitted: 3 }],
  ['abc', 1.9, { text: 'bc', emitted: 3 }],
])('flushes %j from the count %d', (raw, emitted, step) => {
  expect(scrubStreamStep(raw, emitted, true, options())).toEqual(step)
})

test.each(HARD_STREAMS)('20,000 characters of %j stream through', { timeout: 120_000 }, (piece) => {
  const text = piece.repeat(20_000).slice(0, 20_000)
  expect(stream(inPieces(text, 20)).join('')).toBe(scrubWith(text, VALUES))
})
