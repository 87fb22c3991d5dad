import { expect, test } from 'vitest'
import { HARD_RUNS, megabyteOf } from '../../../tests/support/hard-texts'
import { MASK_CODE, MASK_KEY, maskSpans, scrubWith, sensitiveSpans } from './scrub-spans'

// Every secret here is made of filler and put together at run time, so that no scanner takes it for a real one.
const x = (count: number) => 'X'.repeat(count)
const digits = (count: number) => '0'.repeat(count)
const pem = (side: string, label: string) => `-----${side} ${label}-----`
const PRIVATE = ['PRIVATE', 'KEY'].join(' ')
const block = (label: string) => `${pem('BEGIN', label)}\nfake\n${pem('END', label)}`
const UUID = [8, 4, 4, 4, 12].map(digits).join('-')

test.each([
  ...['sk-', 'xai-', 'gsk_', 'pplx-', 'r8_', 'ghp_', 'github_pat_', 'AKIA', 'AIza'].map((prefix) => [
    prefix + x(10),
    prefix + x(9),
  ]),
  [`gho_${x(36)}`, `gho_${x(37)}`],
  [`ASIA${x(16)}`, `ASIA${x(15)}x`],
  [`xoxb-${digits(10)}-${digits(13)}-${x(24)}`, `xoxb-${digits(10)}-${digits(13)}-${x(23)}`],
  [`xoxb-${digits(8)}-${x(18)}`, `xoxb-${digits(8)}-${x(18)}-`],
  [`xoxp-${`${digits(10)}-`.repeat(3)}${x(28)}`, `xoxp-${`${digits(10)}-`.repeat(3)}${x(35)}`],
  [`xoxa-2-${x(8)}`, `xoxa-2-${x(7)}`],
  [`glpat-${x(20)}`, `glpat-${x(20)}.x`],
  [`glpat-${x(27)}.${digits(9)}`, `glpat-${x(27)}.${digits(8)}`],
  [`npm_${x(36)}`, `npm_${x(34)}`],
  [`hf_${x(34)}`, `hf_${x(34)}_`],
  [`sk_test_${x(24)}`, `sk_test_${x(23)}`],
  [`whsec_${x(32)}`, `whsec_${x(31)}`],
  [`eyJ${x(4)}.${x(4)}.${x(4)}`, `eyJ${x(4)}.${x(4)}.${x(4)}.${x(4)}`],
])('masks the token %s, also before a full stop, but neither inside a word nor %s', (token, nearMiss) => {
  expect(scrubWith(`用${token}吧. The key is ${token}.`)).toBe(`用${MASK_KEY}吧. The key is ${MASK_KEY}.`)
  expect(scrubWith(`a${token} ${nearMiss}`)).toBe(`a${token} ${nearMiss}`)
})

// «…» marks what becomes the key mask, ‹…› what becomes the code mask; the rest must stay.
test.each([
  `a «${block(PRIVATE)}» b «${block(`SSH2 ENCRYPTED ${PRIVATE}`)}» c`,
  `a «${pem('BEGIN', PRIVATE)}\nfake\n${pem('END', `RSA ${PRIVATE}`)} b»`,
  `«${pem('BEGIN', PRIVATE)} ${pem('BEGIN', `EC ${PRIVATE}`)} ${pem('END', PRIVATE)} fake ${pem('END', `EC ${PRIVATE}`)}» b`,
  `${block('PUBLIC KEY')} ${pem('BEGIN', 'CERTIFICATE')} ${x(64)}`,
  `glpat-«glpat-${x(20)}» glpat-${x(1)}-«glpat-${x(300)}.${digits(9)}» glpat-${x(301)}.${digits(9)}`,
  '验证码是：‹123456›。Verification Code: ‹1234›',
  '验证码是：123456789，密码 123456a',
  'https://host/a?page=2&X-Amz-Signature=«fake»&sig=«fake»#top ?SIG=fake',
  `-H 'authorization : bearer «fake»' -H 'Authorization: Other fake'`,
  'curl -s -u me:«fa:ke» host\ncurl host\nrun -u 1000:1000',
  'curl host\n--user me:«fake»',
  `token=${x(11)} token=«${x(12)}»&page=2`,
  `DB_PASSWD=«${x(12)}» X-Api-Key : '«${x(12)}»' my_secret_v2=«${x(12)}»`,
  `{"user":"${x(12)}","password":"«${x(12)}»", 'auth' : {'token': '«${x(12)}»'}}`,
  `tokenizer=${x(12)} mytoken=${x(12)} next=token=«${x(12)}»`,
  `session=${UUID} "Session": "${UUID}" --session=${UUID}`,
  `my-session=«${UUID}» session_id=«${UUID}» session=«${UUID},» session=«${x(12)}»`,
  'db://me:«fake»@host db://:«fake»@host db://host:5432/name',
  '--password «fake» -PWD=«fake» --pass = «fake» --passwd --verbose a-pass fake',
  `password=«123456,${x(8)}»`,
])('masks what is marked in %j', (marked) => {
  const masked = marked.replace(/«[^»]*»/g, MASK_KEY).replace(/‹[^›]*›/g, MASK_CODE)
  expect(scrubWith(marked.replace(/[«»‹›]/g, ''))).toBe(masked)
})

test.each([
  ['one one One one', ['', 'one'], '# # One #'],
  ['<abcdef>', ['abcd', 'cdef'], '<#>'],
  ['<ababa>', ['aba'], '<#>'],
  ['<abcd>', ['ab', 'cd'], '<##>'],
  [`<sk-${x(5)}fake${x(5)}>`, ['fake'], '<#>'],
  ['验证码 123456', ['123456'], '验证码 #'],
  ['a.c abc', ['a.c'], '# abc'],
])('in %s the registered values %j leave %s', (text, values, masked) => {
  expect(scrubWith(text, values)).toBe(masked.replaceAll('#', MASK_KEY))
})

test('takes any input', () => {
  expect([undefined, null, 0, false, 12].map((input) => scrubWith(input, null))).toEqual(['', '', '', '', '12'])
})

test('lists spans by rule, and masking them leaves the list as it was', () => {
  const text = 'me 密码 1234'
  const spans = sensitiveSpans(text, ['34', 'me'])
  expect(maskSpans(text, spans)).toBe(`${MASK_KEY} 密码 ${MASK_KEY}`)
  expect(spans).toEqual([
    [6, 10, MASK_CODE],
    [8, 10, MASK_KEY],
    [0, 2, MASK_KEY],
  ])
})

// Quadratic work on these takes many minutes, and ends at the runner's time-out.
test.each(HARD_RUNS)('a megabyte of %j passes', { timeout: 60_000 }, (piece) => {
  expect(scrubWith(megabyteOf(piece))).not.toBe('')
})

test('a value of twenty megabytes is masked like any other', { timeout: 30_000 }, () => {
  expect(scrubWith(`token=sk-${x(20_000_000)}`)).toBe(`token=${MASK_KEY}`)
})

test.each(['aa', 'aba', 'abab', 'aabaa'])(
  '%j is masked as its single occurrences are, however they overlap',
  (value) => {
    for (let bits = 0; bits < 4096; bits++) {
      const text = bits.toString(2).replaceAll('0', 'a').replaceAll('1', 'b')
      expect(scrubWith(text, [value])).toBe(maskSpans(text, sensitiveSpans(text, [value])))
    }
  },
)
