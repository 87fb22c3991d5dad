/**
 * Never two connections, and none lost. The runtime here answers at once, so an operation is one chain of promise
 * jobs; it is run again and again, and each time the world changes one job later. That reaches every `await`.
 */

import { beforeEach, expect, test, vi } from 'vitest'
import { t } from '@/i18n'
import { saveBackend } from '@/net/backend'
import { createDetector } from '@/net/detector'
import { cloudWs } from '@/net/url'
import { connect, disconnect } from '@/net/ws'
import { h } from '@/ui/dom'
import { initNotify } from '@/ui/notify'
import { asRecord } from '@/util/read'
import { FakeSocket, sockets, tokenOf, useFakeLine } from '../../tests/support/fake-line'
import { blockIfNoConsent, blockIfNotLoggedIn, doLogout, loginStands, setAccount } from './account'
import { enforceLoginGate } from './account/login-gate'
import { authOnSession } from './account/session'
import { setAccountDeps } from './account/state'
import { hangUp, initCall, onPageHidden, onPageVisible, releaseMic, startVoice } from './call'
import { nativeCallRunning, running, starting } from './call-state'
import { renderHead, setConn, setStatus, showThreadStatus } from './head-status'
import * as NVC from './native-call'
import { quiesceWebAudioForNative, SPK } from './playback'

vi.mock('@/net/detector', () => ({ createDetector: vi.fn(), loadDetector: async () => {} }))
vi.mock('@/net/url', { spy: true })
vi.mock('@/ui/speak-toggle', () => ({ speakGateForCall: async () => true }))
vi.mock('./account', { spy: true })
vi.mock('./account/login-gate', { spy: true })
vi.mock('./head-status', { spy: true })
vi.mock('./playback', { spy: true })

const nothing = () => {}
const errorLine = h('div')
const listeners = new Map<unknown, (event: object) => void>()
const status = { active: false, connected: true, uid: 'ann', reason: '', _nativeGeneration: 0 }
let mostLines = 0

const runtime = {
  addListener: async (name: string, listener: (event: object) => void) => listeners.set(name, listener),
  getStatus: async () => ({ ...status }),
  drainEvents: async () => ({ ...status }),
  async startCall({ uid }: { uid: string }) {
    beginCall(uid)
    listeners.get('state')?.({ ...status, state: 'connecting' })
    await Promise.resolve()
    if (!status.active) throw Object.assign(new Error('No call'), { code: status.reason })
    return { ...status, native: true, state: 'ready' }
  },
  stopCall: async () => endCall('user'),
  updateCall: vi.fn<(news: object) => Promise<void>>(),
  authRefreshFailed: async () => endCall('auth-refresh-failed'),
}

function beginCall(uid: string): void {
  Object.assign(status, { active: true, uid, reason: '', _nativeGeneration: status._nativeGeneration + 1 })
  countLines()
}

function endCall(reason: string): void {
  if (!status.active) return
  Object.assign(status, { active: false, reason })
  listeners.get('state')?.({ ...status, state: 'stopped' })
}

function countLines(): number {
  const lines = Number(status.active) + sockets.filter(({ readyState }) => readyState !== FakeSocket.CLOSED).length
  mostLines = Math.max(mostLines, lines)
  return lines
}

class CountedSocket extends FakeSocket {
  constructor(url: string) {
    super(url)
    countLines()
  }
}

const reauth = vi.fn()
const NCI = { sync: nothing, formFills: () => true }
const CALLKA = { available: () => false, held: () => false, start: async () => false, stop: async () => {} }
initNotify(null, errorLine)
initCall({
  ...{ orb: h('button'), orbLabel: h('span'), composeEl: h('div'), ta: h('textarea') },
  ...{ ensureSession: nothing, onMicInterrupted: nothing, NVC, NCI, CALLKA },
})
NVC.initNativeCall({ tray: h('div'), onMsg: nothing, reauth, dropInflightReplies: nothing })
setAccountDeps({
  ...{ setActive: nothing, enforceConsentGate: nothing, clearStaged: nothing, NVC, NCI },
  ...{ yieldToOtherTab: nothing, firstDayAutoOpen: nothing, unsubscribePushForIdentityBoundary: async () => {} },
  stopAudioForIdentityBoundary: async () => (await releaseMic(true)) && NVC.stop(true),
  resetLocalHistoryForIdentitySwitch: () => setAccount(null),
})

useFakeLine()

beforeEach(async () => {
  vi.stubGlobal('WebSocket', CountedSocket)
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, Plugins: { AudioSession: runtime } })
  vi.stubGlobal('fetch', async () => Object({ status: 200, text: async () => '{}', json: async () => ({}) }))
  for (const level of ['debug', 'warn'] as const) vi.spyOn(console, level).mockImplementation(nothing)
  vi.mocked(cloudWs).mockImplementation((token) => `wss://cloud.test/ws?t=${token}`)
  vi.mocked(blockIfNotLoggedIn).mockImplementation(() => !loginStands())
  vi.mocked(blockIfNoConsent).mockReturnValue(false)
  vi.mocked(quiesceWebAudioForNative).mockResolvedValue(true)
  for (const draws of [enforceLoginGate, renderHead, setConn, setStatus, showThreadStatus])
    vi.mocked(draws).mockImplementation(nothing)
  vi.spyOn(SPK, 'hangup').mockReturnValue(0)
  await comeToRest()
})

/** Signed in, on the page's own line. */
async function comeToRest(): Promise<void> {
  await releaseMic()
  disconnect()
  saveBackend({ mode: 'cloud', token: tokenOf('ann') })
  setAccount({ email: 'ann@x.org', verified: true })
  await connect()
  vi.mocked(createDetector).mockClear()
  errorLine.textContent = ''
  mostLines = 0
}

/** As after a reload. */
function findCallRunning(): void {
  disconnect()
  beginCall('ann')
}

async function adopt(): Promise<void> {
  if (!(await NVC.bootstrap())) await connect()
}

const OPERATIONS: [name: string, prepare: () => unknown, run: () => Promise<unknown>, runs: boolean][] = [
  ['start', nothing, startVoice, true],
  ['stop', startVoice, hangUp, false],
  ['adoption', findCallRunning, adopt, true],
  ['drain', startVoice, NVC.drain, true],
  ['sign-out', startVoice, doLogout, false],
]

/** Each tells whether a call must run in the end, given that it otherwise `would`; nothing where both are right. */
const CHANGES: Record<string, (would: boolean) => boolean | undefined> = {
  'a stop'() {
    // Before the start has passed its gates there is nothing to stop.
    const hasBegun = starting || running || NVC.owns()
    void releaseMic()
    return hasBegun ? false : undefined
  },
  'a sign-out'() {
    void doLogout()
    return false
  },
  'a look elsewhere'(would) {
    onPageHidden()
    onPageVisible()
    if (NVC.owns()) void NVC.drain()
    return would
  },
  'a second start'(would) {
    void startVoice()
    return would || undefined
  },
  "the runtime's own end"(would) {
    const ends = status.active
    endCall('network-retry-exhausted')
    return would && !ends
  },
}

test.for(OPERATIONS)('the world changes after each wait of the %s', async ([, prepare, run, runs]) => {
  for (const [name, change] of Object.entries(CHANGES)) {
    for (let jobs = 0, wasOver = false; !wasOver; jobs++) {
      await comeToRest()
      await prepare()
      let over = false
      void run().then(() => (over = true))
      for (let job = 0; job < jobs; job++) await Promise.resolve()
      wasOver = over
      const wanted = change(runs)
      await vi.advanceTimersByTimeAsync(0)

      const inCall = loginStands() && (wanted ?? status.active)
      const flags = { running, nativeCallRunning, starting, owns: NVC.owns(), runtime: status.active }
      const pageListened = vi.mocked(createDetector).mock.calls.length > 0
      expect({ ...flags, pageListened, lines: countLines(), mostLines }, `${name} after ${jobs} jobs`).toEqual({
        ...{ running: inCall, nativeCallRunning: inCall, starting: false, owns: inCall, runtime: inCall },
        ...{ pageListened: false, lines: 1, mostLines: 1 },
      })
    }
  }
})

test('a start that the runtime ends by itself says why', async () => {
  const { startCall } = runtime
  vi.spyOn(runtime, 'startCall').mockImplementation((order) => {
    const answer = startCall(order)
    endCall('audio-start-failed')
    return answer
  })
  await startVoice()
  expect([running, errorLine.textContent]).toEqual([false, t('err.mic_busy')])
})

test('a new token of the same person reaches the call, and one that the runtime cannot take ends it', async () => {
  const tokens = () => runtime.updateCall.mock.calls.flatMap(([news]) => asRecord(news).url ?? [])
  await startVoice()
  await authOnSession(tokenOf('ann', 'second'))
  expect(tokens()).toEqual([expect.stringContaining(tokenOf('ann', 'second'))])
  expect([running, mostLines]).toEqual([true, 1])

  runtime.updateCall.mockRejectedValueOnce(new Error('Busy'))
  await authOnSession(tokenOf('ann', 'third'))
  await vi.advanceTimersByTimeAsync(0)
  expect([running, reauth.mock.calls.length]).toEqual([false, 1])

  await comeToRest()
  await startVoice()
  await authOnSession(tokenOf('bob'))
  expect([running, status.active, tokens().length]).toEqual([false, false, 2])
})

test("with the user's own server a name of this installation stands for the account", async () => {
  const startCall = vi.spyOn(runtime, 'startCall')
  saveBackend({ mode: 'local', endpoint: 'wss://own.test', token: 'key' })
  for (const step of [startVoice, hangUp, startVoice]) await step()
  const uid = localStorage.getItem('ew_native_local_identity')
  const order = { uid: expect.stringMatching(/^local_\w{36}$/), url: `wss://own.test/ws?t=key&native_uid=${uid}` }
  expect([running, startCall.mock.calls]).toMatchObject([true, [[order], [order]]])
})
