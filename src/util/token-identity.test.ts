/*
 * Builds unsigned tokens and reads the account id and the expiry back out of them, broken input
 * included.
 */
import { expect, test } from 'vitest'
import { tokenExpiry, tokenIdentity } from './token-identity'

/**
 * The claims become base64url without padding; the id of signs in the table yields both "+" and
 * "/", so both replacements are exercised.
 */
const token = (claims: unknown) =>
  `${btoa(JSON.stringify(claims)).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')}.signature`

test.for([
  [token({ uid: 'ann' }), 'ann'],
  [token({ uid: '>>>???>>>' }), '>>>???>>>'],
  [`${token({ uid: 'ann' })}.third`, 'ann'],
  [token({ uid: 7 }), ''],
  [token(null), ''],
  ['not a token!', ''],
  ['', ''],
  [undefined, ''],
])('the identity of %s is "%s"', ([given, uid]) => {
  expect(tokenIdentity(given)).toBe(uid)
})

// At 1e12 a number already counts as milliseconds; below it, it is multiplied by 1000.
test.for([
  [1_700_000_000, 1_700_000_000_000],
  ['1700000000', 1_700_000_000_000],
  [1e12, 1e12],
  [0, 0],
  [-5, 0],
  ['soon', 0],
  [undefined, 0],
])('an expiry of %s is %s ms', ([exp, ms]) => {
  expect(tokenExpiry(token({ exp }))).toBe(ms)
})
