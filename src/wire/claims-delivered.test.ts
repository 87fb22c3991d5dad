import { expect, test } from 'vitest'
import { cpuMsOf } from '../../tests/support/cpu-time'
import * as detectors from './claims-delivered'

const MEGABYTE = 1_000_000
/** Quadratic work on a megabyte takes minutes, so this leaves room for a slow machine. */
const LIMIT_MS = 4000

const many = (piece: string) => piece.repeat(MEGABYTE / 2 / piece.length)

test('offers the connector the six detectors and nothing else', () => {
  expect(Object.keys(detectors).sort()).toEqual([
    'claimsCancelled',
    'claimsChanged',
    'claimsEmailed',
    'claimsFileDelivered',
    'claimsVerified',
    'promisesFileAtEnd',
  ])
})

test.each([
  ['excused changes', () => `${many('啊')}不${many('已经把它改好了')}`],
  ['changes before a relative clause', () => `${many('已修改啊')}${many('啊')}的`],
  ['quoted cancellations', () => `${many('啊')}「${many('已经撤回了')}`],
  ['tests of other people', () => `${many(' ')}他${many('已经测过了')}`],
  ['tests in a question', () => `${many('测过了')}吗${many(' ')}`],
  ['files before a nominaliser', () => `${many('已发')}${many('已发')}这件`],
  ['digits and blanks', () => `${many('1')}${many(' ')}x`],
])('every detector gets through a megabyte of %s', { timeout: 30_000 }, (_, build) => {
  const reply = build()
  for (const [name, detect] of Object.entries(detectors)) {
    const ms = cpuMsOf(() => expect(detect(reply), name).toBe(false))
    expect(ms, name).toBeLessThan(LIMIT_MS)
  }
})
