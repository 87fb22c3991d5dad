import { beforeEach, expect, test, vi } from 'vitest'
import { getBackend, onBackendChange } from '@/net/backend'
import { bumpIdentityGeneration } from '@/util/identity'
import { openLine, socketAfter, sockets, tokenOf, useFakeLine } from '../../tests/support/fake-line'
import { applyBackendMode, initOnboard, showOnboarding } from './onboard'
import { chooseBackend } from './onboard/choice'

const OWN_KEY = { mode: 'byo', provider: 'p', model: 'm' }

let stopCall: (() => boolean) | null = null

useFakeLine()
beforeEach(() => {
  stopCall = null
  initOnboard({
    setActive() {},
    NVC: { owns: () => stopCall !== null },
    stopVoice: async () => stopCall?.() ?? true,
    assistantDepthKnown: () => false,
  })
  onBackendChange(applyBackendMode)
})

test('a new choice keeps the session and reconnects; the same one again leaves the line alone', async () => {
  await openLine()
  expect(await chooseBackend(OWN_KEY)).toBe(true)
  expect(getBackend()).toEqual({ ...OWN_KEY, token: tokenOf('ann') })
  ;(await socketAfter()).open()
  expect(await chooseBackend(OWN_KEY)).toBe(true)
  await socketAfter()
  expect(sockets).toHaveLength(2)
  expect(document.body.className).toBe('mode-simple')
})

test("the session's token never goes to a local endpoint", async () => {
  await chooseBackend({ mode: 'local', endpoint: 'box' })
  expect((await socketAfter()).query.get('t')).toBe('')
  expect(document.body.className).toBe('')
})

test.each([
  ['does not confirm its end', () => false],
  [
    'ends under another person',
    () => {
      bumpIdentityGeneration()
      return true
    },
  ],
])('nothing is saved when a native call %s', async (_, stop) => {
  stopCall = stop
  expect(await chooseBackend(OWN_KEY)).toBe(false)
  expect(getBackend()?.mode).toBe('cloud')
})

test('the pairing sheet opens once, over one connection, and its button closes it', async () => {
  showOnboarding()
  await socketAfter()
  showOnboarding()
  vi.useRealTimers()
  await expect.poll(() => document.querySelectorAll('#onboard li b').length).toBeGreaterThan(0)
  expect(sockets).toHaveLength(1)

  document.getElementById('ob_pair_done')?.click()
  expect(document.getElementById('onboard')).toBeNull()
})
