import { expect, test } from 'vitest'
import { codeDigits, loginEmailOk, pwLevel, signupEmailOk } from './credentials'

test.for([
  ["o'neil.b+x@mail.example.org", true, true],
  ['a..b@example.org', false, true],
  ['.a@example.org', false, true],
  ['a@example.c0m', false, true],
  ['a@-example.org', false, true],
  [`${'a'.repeat(65)}@example.org`, false, true],
  [`a@${`${'b'.repeat(63)}.`.repeat(4)}org`, false, true],
  ['a@example.o', false, false],
  ['a b@example.org', false, false],
  ['a@b@example.org', false, false],
] as const)('%s: may sign up %s, may sign in %s', ([email, signUp, signIn]) => {
  expect([signupEmailOk(email), loginEmailOk(email)]).toEqual([signUp, signIn])
})

test.for([
  ['', 0],
  ['aB3$aB3', 1],
  ['abcdefgh', 1],
  ['abcdefghij', 2],
  ['abcdEFGH', 2],
  ['abcdEFGH123', 2],
  ['abcdEFGH1234', 3],
] as const)('the password "%s" has level %s', ([password, level]) => {
  expect(pwLevel(password)).toBe(level)
})

test.for([' 12-34 x5678', '١٢٣٤٥٦', '۱۲۳۴۵۶', '１２３４５６'])('the code "%s" is 123456', (typed) => {
  expect(codeDigits(typed)).toBe('123456')
})
