import { beforeEach, expect, test, vi } from 'vitest'
import { backendToken } from '@/net/backend'
import { h } from '@/ui/dom'
import { bumpIdentityGeneration } from '@/util/identity'
import { tokenIdentity } from '@/util/token-identity'
import { FakeSocket, openLine, tokenOf, useFakeLine } from '../../../tests/support/fake-line'
import { revokeComputer } from '../account'
import { authOnSession, doLogout, onLogoutClick, refreshAccount } from './session'
import { ACCT, type AccountDeps, setAccount, setAccountDeps } from './state'

const BOB = { account: { email: 'bob@x.org', verified: true } }

let steps: string[]
let deps: AccountDeps

useFakeLine()

beforeEach(() => {
  steps = []
  const step = (name: string) => void steps.push(`${name} as ${tokenIdentity(backendToken())}`)
  deps = {
    clearStaged: () => step('uploads'),
    unsubscribePushForIdentityBoundary: async () => step('push'),
    stopAudioForIdentityBoundary: async () => step('audio') ?? true,
    resetLocalHistoryForIdentitySwitch() {
      step('wipe')
      bumpIdentityGeneration()
      setAccount(null)
    },
    setActive: () => step('connect'),
    enforceConsentGate() {},
    yieldToOtherTab() {},
    firstDayAutoOpen() {},
    NVC: { acceptsCredential: () => false, updateCredential() {} },
    NCI: { formFills: () => true },
  }
  setAccountDeps(deps)
  setAccount({ email: 'ann@x.org', verified: true })
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  if (document.getElementById('authgate')) return
  document.body.append(h('div', { id: 'authgate' }, h('button', { id: 'authReload' }), h('p', { id: 'authMsg' })))
})

/** Lets the test decide when, and with what, the next request is answered. */
function holdNextRequest(): (body: object) => void {
  let answer = (_: Response) => {}
  vi.stubGlobal('fetch', vi.fn(fetch).mockReturnValueOnce(new Promise((resolve) => (answer = resolve))))
  return (body) => answer(Response.json(body))
}

test('another person’s token is written only after the old one is stopped, cut off and wiped', async () => {
  const old = await openLine()
  const wipe = deps.resetLocalHistoryForIdentitySwitch
  deps.resetLocalHistoryForIdentitySwitch = () => {
    expect(old.readyState).toBe(FakeSocket.CLOSED)
    wipe()
  }
  expect(await authOnSession(tokenOf('bob'), BOB)).toBe(true)
  expect(steps).toEqual(['uploads as ann', 'push as ann', 'audio as ann', 'wipe as ann', 'connect as bob'])
  expect(ACCT.email).toBe('bob@x.org')
})

test('the same person again keeps everything', async () => {
  await authOnSession(tokenOf('ann', 'second'))
  expect(steps).toEqual(['connect as ann'])
  expect(backendToken()).toBe(tokenOf('ann', 'second'))
})

test.for([
  ['says no', async (): Promise<boolean> => false],
  ['fails', (): Promise<boolean> => Promise.reject(new Error('stuck'))],
] as const)('when the audio stop %s, nobody is signed in or out', async ([, stop]) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  deps.stopAudioForIdentityBoundary = stop
  expect([await authOnSession(tokenOf('bob'), BOB), await doLogout()]).toEqual([false, false])
  expect([backendToken(), ACCT.email]).toEqual([tokenOf('ann'), 'ann@x.org'])
})

test.for([0, 1, 2, 3, 4, 5, 6, 7, 8])(
  'a sign-out that begins %s ticks into a sign-in has the last word',
  async (ticks) => {
    const signingIn = authOnSession(tokenOf('bob'), BOB)
    for (let tick = 0; tick < ticks; tick++) await Promise.resolve()
    await Promise.all([doLogout(), signingIn])
    expect([backendToken(), ACCT.anonymous]).toEqual(['', true])
  },
)

test('of two sign-ins the later wins, even when the earlier one’s audio stops last', async () => {
  let stopped = (_: boolean) => {}
  deps.stopAudioForIdentityBoundary = vi
    .fn(async () => true)
    .mockReturnValueOnce(new Promise((resolve) => (stopped = resolve)))
  const earlier = authOnSession(tokenOf('eve'))
  await authOnSession(tokenOf('bob'), BOB)
  stopped(true)
  expect([await earlier, backendToken()]).toEqual([false, tokenOf('bob')])
})

test('a switch that is no longer wanted after the waits stores nothing', async () => {
  let wanted = true
  const commit = authOnSession(tokenOf('bob'), { ...BOB, stillWanted: () => wanted })
  wanted = false
  expect([await commit, backendToken()]).toEqual([false, tokenOf('ann')])
})

test('answers that were asked for by the last person change nothing for the next', async () => {
  const answerMe = holdNextRequest()
  const refreshing = refreshAccount()
  const answerRevoke = holdNextRequest()
  const revoking = revokeComputer('studio')
  await authOnSession(tokenOf('bob'), BOB)
  answerMe({ ok: true, uid: 'ann', email: 'ann@x.org', token: tokenOf('ann', 'renewed') })
  answerRevoke({ ok: true, kicked: 1 })
  await refreshing
  expect((await revoking).ok).toBe(false)
  expect([backendToken(), ACCT.email]).toEqual([tokenOf('bob'), 'bob@x.org'])
  expect(JSON.stringify(localStorage)).not.toContain('ann@')
})

test('a second tap signs out only within three and a half seconds', async () => {
  const key = h('button')
  onLogoutClick(key)
  await vi.advanceTimersByTimeAsync(3500)
  expect(key.textContent).toBe('Sign out')
  onLogoutClick(key)
  await vi.advanceTimersByTimeAsync(3400)
  expect([key.textContent, ACCT.anonymous]).toEqual(['Tap again to sign out', false])
  onLogoutClick(key)
  await vi.advanceTimersByTimeAsync(0)
  expect([key.textContent, ACCT.anonymous]).toEqual(['Sign out', true])
})
