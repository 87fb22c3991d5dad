import { expect, test, vi } from 'vitest'
import {
  ACCOUNTS_KEY,
  clearAccountToken,
  clearAllTokens,
  forgetAccount,
  needsPassword,
  readAccounts,
  rememberAccount,
  renewAccountToken,
  renewedToken,
} from './account-store'

const token = (uid: string, more = {}) => `${btoa(JSON.stringify({ uid, ...more }))}.signature`
const remember = (uid: string, at: number, email = `${uid}@x.org`) => rememberAccount({ email, token: token(uid) }, at)
const uids = () => readAccounts().map(({ uid }) => uid)
const store = (value: unknown) => localStorage.setItem(ACCOUNTS_KEY, JSON.stringify(value))

test('the account in use stands first, and a sixth pushes out the one used longest ago', () => {
  for (const [at, uid] of ['a', 'b', 'c', 'd', 'e', 'a', 'f'].entries()) remember(uid, at)
  expect(uids()).toEqual(['f', 'a', 'e', 'd', 'c'])
})

test('an address that was registered again replaces its old row', () => {
  remember('old', 1, 'ann@x.org')
  remember('new', 2, ' ANN@x.org')
  expect(uids()).toEqual(['new'])
})

test.for(['', 'with space', 'x'.repeat(4097)])('an unusable token is not remembered (%#)', (bad) => {
  expect(rememberAccount({ email: 'a@x.org', token: bad })).toEqual([])
  expect(localStorage.getItem(ACCOUNTS_KEY)).toBeNull()
})

test('rows are cleaned on the way in and out', () => {
  const ann = { uid: 'a', email: 'a@x.org', token: 't', at: 1 }
  store({ v: 1, list: [{ ...ann, password: 'secret' }, { ...ann, email: 'twin@x.org' }, { uid: 'b', email: ' ' }, 7] })
  expect(readAccounts()).toEqual([ann])
  remember('c', 2)
  expect(localStorage.getItem(ACCOUNTS_KEY)).not.toContain('secret')
  store({ v: '1', list: [ann] })
  expect(readAccounts()).toEqual([])
})

test('clearing keeps the address, forgetting keeps nothing, and naming nobody changes nothing', () => {
  remember('a', 1)
  remember('b', 2)
  expect(clearAccountToken({ email: 'A@x.org' }).map((row) => row.token)).toEqual([token('b'), ''])
  expect(forgetAccount({ uid: '', email: '', token: '' })).toHaveLength(2)
  forgetAccount({ token: token('b') })
  expect(clearAllTokens()).toEqual([{ uid: 'a', email: 'a@x.org', token: '', at: 1 }])
  forgetAccount({ uid: 'a' })
  expect(localStorage.getItem(ACCOUNTS_KEY)).toBeNull()
})

test('a renewal is stored only into a row that still holds the token it was asked with', () => {
  remember('a', 1)
  expect(renewAccountToken({ uid: 'a' }, 'another', 'new')).toBe(false)
  expect(renewAccountToken({ uid: 'a' }, token('a'), 'new')).toBe(true)
  expect(readAccounts()[0]).toMatchObject({ token: 'new', at: 1 })
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  expect(renewAccountToken({ uid: 'a' }, 'new', 'newer')).toBe(false)
})

test.for([
  [{ ok: true, uid: 'a', token: token('a', { iat: 2 }) }, true],
  [{ ok: false, uid: 'a', token: token('a', { iat: 2 }) }, false],
  [{ ok: true, uid: 'a', token: token('a') }, false],
  [{ ok: true, uid: 'b', token: token('a', { iat: 2 }) }, false],
  [{ ok: true, uid: 'a', token: token('b') }, false],
] as const)('only a new token of the same account is a renewal (%#)', ([reply, renews]) => {
  expect(renewedToken(reply, token('a'))).toBe(renews ? reply.token : '')
})

test.for([
  ['', true],
  [token('a', { exp: 1030 }), true],
  [token('a', { exp: 1061 }), false],
  [token('a'), false],
] as const)('the password is needed from a minute before the expiry (%#)', ([given, needed]) => {
  expect(needsPassword({ uid: 'a', email: 'a@x.org', token: given, at: 0 }, 1_000_000)).toBe(needed)
})
